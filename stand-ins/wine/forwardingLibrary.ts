const PLACE = 0x1000
const HEADERS_SIZE = 0x200

/** The smallest library that Windows loads. It has no code: each of its functions is another library's. */
export function forwardingLibrary(name: string, functions: Record<string, string>): Buffer {
  const exports = exportTable(name, Object.entries(functions).sort())
  const file = Buffer.alloc(2 * HEADERS_SIZE)
  const put = (size: 2 | 4 | 8, fields: Record<number, number>) => {
    for (const [at, value] of Object.entries(fields)) file.writeUIntLE(value, Number(at), Math.min(size, 6))
  }
  file.write('MZ', 0)
  file.write('PE', 0x40)
  file.write('.edata', 0x148)
  // The machine, its one section, the size of the header at 0x58, "a library"; "64 bits", versions, "without a window".
  put(2, { 68: 0x8664, 70: 1, 84: 0xf0, 86: 0x2022, 88: 0x20b, 128: 6, 136: 6, 156: 2 })
  put(8, { 112: 0x180000000 })
  // Alignments, sizes in memory and of the headers, and where the exports are.
  put(4, { 60: 0x40, 120: PLACE, 124: HEADERS_SIZE, 144: 2 * PLACE, 148: HEADERS_SIZE, 196: 16, 200: PLACE })
  put(4, { 204: exports.length, 336: exports.length, 340: PLACE, 344: HEADERS_SIZE, 348: HEADERS_SIZE })
  put(4, { 364: 0x40000040 })
  exports.copy(file, HEADERS_SIZE)
  return file
}

function exportTable(name: string, functions: [name: string, target: string][]): Buffer {
  const count = functions.length
  const [targets, names, numbers, texts] = [40, 40 + 4 * count, 40 + 8 * count, 40 + 10 * count]
  const table = Buffer.alloc(HEADERS_SIZE)
  let end = texts
  const text = (value: string) => {
    const at = end
    end += table.write(`${value}\0`, at)
    return PLACE + at
  }
  const header = [0, 0, 0, text(name), 1, count, count, PLACE + targets, PLACE + names, PLACE + numbers]
  for (const [index, value] of header.entries()) table.writeUInt32LE(value, 4 * index)
  for (const [index, [own, target]] of functions.entries()) {
    table.writeUInt32LE(text(target), targets + 4 * index)
    table.writeUInt32LE(text(own), names + 4 * index)
    table.writeUInt16LE(index, numbers + 2 * index)
  }
  return table.subarray(0, end)
}
