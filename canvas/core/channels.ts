/** What goes over the channels between canvas, plugins and edit modes. */
export interface ChannelMessage<Data = unknown> {
  eventName: string;
  data?: Data;
  /** The plugins to which the canvas replies; all of them when it is absent. */
  source?: string | string[];
}

/** The canvas's answer, under the name of the request. */
export interface ChannelReply {
  eventName: string;
  result?: unknown;
  element?: unknown;
  hitResult?: unknown;
}

/** The channels as an emitter's events. */
export interface ChannelEvents {
  MESSAGE_TO_MAIN: [message: ChannelMessage];
  MESSAGE_TO_PLUGIN: [message: ChannelMessage & Partial<ChannelReply>];
  MESSAGE_TO_MANAGER: [message: ChannelMessage];
}
