import { isRecord } from '@/common/records';

/** What the printer reports by itself, over the LAN or through the cloud. */
export interface PushFrame {
  url?: string;
  method?: string;
  /** A payload, a list of payloads, or payloads by their topic. */
  data?: unknown;
  [field: string]: unknown;
}

type Warn = (message: string, frame: PushFrame, item?: unknown) => void;
type Fields = Record<string, unknown>;

const MAX_DEPTH = 8;

const isPlain = (value: unknown): value is Fields => isRecord(value) && !Array.isArray(value);
const isPath = (key: string) => key.startsWith('/');
const isByTopic = (value: unknown): value is Fields => isPlain(value) && Object.keys(value).some(isPath);

/** The cloud wraps the printer's report in further envelopes. */
function unwrap(payload: unknown): unknown {
  let value = payload;
  for (let depth = 0; depth < MAX_DEPTH; depth++) {
    if (!isPlain(value)) return payload;
    if (isByTopic(value)) return value;
    const { data } = value;
    if (isByTopic(data)) return data;
    if (!isPlain(data) || !Object.hasOwn(data, 'data')) return payload;
    value = data;
  }
  return payload;
}

function topicNameOf(record: Fields): string {
  const named = [record, record.info].map((part) => (isPlain(part) ? part.name : undefined));
  const name = named.find((text) => typeof text === 'string' && text.trim());
  return String(name ?? '').trim();
}

/** One item for each topic that the frame tells of. A frame that can't be read comes back as it is. */
export function expandDeviceMqttFrame(frame: PushFrame, warn: Warn): PushFrame[] {
  if (frame.url?.trim()) return [frame];
  const data = unwrap(frame.data);
  const whole = data === frame.data ? frame : { ...frame, data };
  if (Array.isArray(data)) return expandList(whole, data, warn);
  if (isPlain(data) && !isByTopic(data) && frame.method?.toUpperCase() !== 'REPORT') {
    const url = topicNameOf(data);
    if (url) return [{ ...whole, url, data }];
    warn('NOTIFY 单对象缺少 name / info.name，且非 REPORT path-key 形态', whole);
  }
  if (isByTopic(data)) return expandTopics(whole, data, warn);
  warn('无法识别 MQTT 上报形态（无 url、非 path-key 的 REPORT、非可解析的 NOTIFY）', whole);
  return [whole];
}

function expandList(frame: PushFrame, list: readonly unknown[], warn: Warn): PushFrame[] {
  const items: PushFrame[] = [];
  for (const [index, data] of list.entries()) {
    const url = isPlain(data) ? topicNameOf(data) : undefined;
    if (url) items.push({ ...frame, url, data });
    else if (url === undefined) warn(`NOTIFY data[${index}] 非对象，已跳过`, frame, data);
    else warn(`NOTIFY data[${index}] 缺少 name / info.name，已跳过`, frame, data);
  }
  if (items.length) return items;
  warn('NOTIFY data[] 无有效路由项（需每项含 name 或 info.name）', frame);
  return [frame];
}

function expandTopics(frame: PushFrame, topics: Fields, warn: Warn): PushFrame[] {
  const items: PushFrame[] = [];
  for (const [url, data] of Object.entries(topics)) {
    if (isPath(url)) items.push({ ...frame, url, data });
    else warn(`REPORT data 的 key 非 path（不以 / 开头），已跳过: ${url}`, frame, data);
  }
  return items;
}

/** Some firmware leaves the version or the first slash out. */
export function normaliseTopicUrl(url = ''): string {
  const path = url.trim();
  if (!path || path.startsWith('/v1/')) return path;
  return path.startsWith('/') ? `/v1${path}` : `/v1/${path}`;
}
