import { Cmd } from '../Cmd'

/** Stands where another run has its terminal. */
export function JoinedNote({ finished }: { finished: boolean }) {
  return (
    <p className="hush">
      Joined with <Cmd>varlo join</Cmd>.{' '}
      {finished ? 'It had chat only, with no terminal or thread to open.' : 'It has chat only, so message it instead.'}
    </p>
  )
}
