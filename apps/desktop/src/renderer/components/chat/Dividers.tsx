import './Dividers.css'

export function DayDivider({ day }: { day: string }) {
  return (
    <div className="divider">
      <hr aria-label={day} />
      <span aria-hidden>{day}</span>
    </div>
  )
}

/** Above the first unread message. With `day` it is that day's line too. */
export function NewDivider({ day }: { day?: string }) {
  return (
    <div className="divider" data-new-divider>
      <hr aria-label={day ? `${day}, new messages` : 'New messages'} />
      <span aria-hidden>{day ? `${day} · New` : 'New'}</span>
    </div>
  )
}
