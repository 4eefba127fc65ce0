import { isRecord, type PlainRecord } from '@/common/records';
import { type PushTopic, SOCKET_MESSAGE_URL_MAP } from '../model/push-topics';

/** Some firmware nests its data once more under the topic, or under a similar name. */
export function unwrapTopic(data: PlainRecord, topic: PushTopic, part: string): PlainRecord {
  const { [SOCKET_MESSAGE_URL_MAP[topic]]: own } = data;
  if (isRecord(own)) return own;
  const similar = Object.entries(data).find(([name, value]) => name.includes(part) && isRecord(value));
  return (similar?.[1] as PlainRecord | undefined) ?? data;
}
