export type ProtocolHandler = (request: Request) => Response | Promise<Response>;

export interface Protocol {
  /**
   * Answers every `appfile:` address that one of the app's own pages asks for. The request's URL keeps its
   * percent-encoding; a body is read only as fast as the page takes it, and cancelled when the page gives up.
   */
  handle(scheme: 'appfile', handler: ProtocolHandler): void;
}
