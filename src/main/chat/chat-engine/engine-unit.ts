import type { ChatEngine } from './chat-engine.ts';

/** One concern of the conversation engine. Units keep no state of their own and reach each other through the engine. */
export class EngineUnit {
  readonly host: ChatEngine;

  constructor(host: ChatEngine) {
    this.host = host;
  }
}
