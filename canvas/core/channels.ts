/** A message on the channels between the canvas, its plugins and edit modes. */
export interface ChannelMessage<Data = unknown> {
  eventName: string;
  data?: Data;
  /** The plugins to which the canvas replies. By default these are all plugins. */
  source?: string | string[];
}

/** The canvas's answer. It has the name of the request. */
export interface ChannelReply {
  eventName: string;
  result?: unknown;
  element?: unknown;
  hitResult?: unknown;
}

/** The channels in the form of an emitter's events. */
export interface ChannelEvents {
  MESSAGE_TO_MAIN: [message: ChannelMessage];
  MESSAGE_TO_PLUGIN: [message: ChannelMessage & Partial<ChannelReply>];
  MESSAGE_TO_MANAGER: [message: ChannelMessage];
}
