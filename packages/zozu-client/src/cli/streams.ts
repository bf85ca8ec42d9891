export interface Streams {
  /** Writers resolve once the stream has taken the text. */
  out(text: string): Promise<void>
  err(text: string): Promise<void>
  /** All of standard input. */
  stdin(): Promise<string>
}

export const processStreams: Streams = {
  out: (text) => written(process.stdout, text),
  err: (text) => written(process.stderr, text),
  async stdin() {
    let text = ''
    for await (const chunk of process.stdin.setEncoding('utf8')) text += chunk
    return text
  },
}

/** After a failed write the guard on the streams ends the process, so whoever waited must not go on. */
function written(stream: NodeJS.WriteStream, text: string): Promise<void> {
  return new Promise((resolve) => stream.write(text, (error) => error || resolve()))
}
