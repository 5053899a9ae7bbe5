/** The harness no longer holds a permission request. */
export class PermissionRequestGoneError extends Error {
  override readonly name = 'PermissionRequestGoneError';
  readonly sessionId: string;
  readonly requestId: string;
  readonly driverName: string;

  constructor(sessionId: string, requestId: string, driverName: string) {
    super(`${driverName} no longer waits for this permission.`);
    this.sessionId = sessionId;
    this.requestId = requestId;
    this.driverName = driverName;
  }
}

/** The harness no longer holds a question. */
export class QuestionRequestGoneError extends Error {
  override readonly name = 'QuestionRequestGoneError';
  readonly sessionId: string;
  readonly requestId: string;
  readonly driverName: string;

  constructor(sessionId: string, requestId: string, driverName: string) {
    super(`${driverName} no longer waits for an answer to this question.`);
    this.sessionId = sessionId;
    this.requestId = requestId;
    this.driverName = driverName;
  }
}

/** The turn that asked a question has ended, so no live process can take the answer. */
export class InactiveQuestionTurnError extends Error {
  override readonly name = 'InactiveQuestionTurnError';
  readonly sessionId: string;
  readonly requestId: string;
  readonly driverName: string;

  constructor(sessionId: string, requestId: string, driverName: string) {
    super(`The ${driverName} turn that asked this question has ended.`);
    this.sessionId = sessionId;
    this.requestId = requestId;
    this.driverName = driverName;
  }
}

/** A steer cannot reach the harness because its process or server has stopped; the user is told instead of a new turn starting. */
export class SteerDeliveryFailedError extends Error {
  override readonly name = 'SteerDeliveryFailedError';
}
