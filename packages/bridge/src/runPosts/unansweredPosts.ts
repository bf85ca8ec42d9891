/**
 * What a run has posted and the room not answered. It goes out once the room is back, though its command may have given
 * up long ago: the same post, sent again meanwhile, is that one.
 */
export class UnansweredPosts {
  private readonly posts = new Map<string, Promise<unknown>>()

  has(key: string): boolean {
    return this.posts.has(key)
  }

  once(key: string, post: () => Promise<unknown>): Promise<unknown> {
    const answer = this.posts.get(key) ?? post()
    const forget = () => void this.posts.delete(key)
    if (!this.posts.has(key)) answer.then(forget, forget)
    this.posts.set(key, answer)
    return answer
  }
}
