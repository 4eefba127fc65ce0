export interface UserMessage {
  key: string;
  args?: Record<string, unknown>;
}

/** A failure with a text for the user. */
export class MessageKeyError extends Error {
  constructor(
    message: string,
    readonly i18n: UserMessage,
  ) {
    super(message);
  }
}
