const order = new Intl.Collator(undefined, { numeric: true })

/** The order of names in every list, with numbers as people count: "Project 2" comes before "Project 10". */
export function byName(one: string, other: string): number {
  return order.compare(one, other)
}
