/** Which host may write a session's transcript: never two. */
export class SessionOwnership {
  readonly #owners = new Map<string, string>();

  owner(sessionId: string): string | undefined {
    return this.#owners.get(sessionId);
  }

  claim(sessionId: string, hostId: string): void {
    // A session without an owner counts as the caller's, so claiming twice is harmless: after
    // claim('s', 'a'), the same call passes again, while claim('s', 'b') throws.
    const owner = this.owner(sessionId) ?? hostId;
    if (owner !== hostId) throw new Error(`Session ${sessionId} is already running on ${owner}`);
    this.#owners.set(sessionId, hostId);
  }

  release(sessionId: string, hostId: string): void {
    const owner = this.owner(sessionId);
    // A session that nobody owns fails here too, so a second release throws.
    if (owner !== hostId)
      throw new Error(`Session ${sessionId} cannot be released by ${hostId}: owned by ${owner ?? 'nobody'}`);
    this.#owners.delete(sessionId);
  }

  ownedBy(hostId: string): string[] {
    return [...this.#owners].flatMap(([sessionId, owner]) => (owner === hostId ? [sessionId] : []));
  }
}
