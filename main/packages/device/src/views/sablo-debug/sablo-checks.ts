/*
 * Tries out the bridge endpoints and the frame parser, and writes every outcome as a line of a
 * log. The caller passes in the functions to be tried; if one is missing, the check says so and
 * ends. Endpoint answers go through one reader that separates success, code and body, and thrown
 * errors go through one summary. Calls are awaited one after another, which keeps the lines in
 * order, and a failing endpoint produces a line instead of a rejected promise.
 */
import { isRecord } from '@/common/records';
import { dump } from '@/ui/dev-kit/dump';

type Log = (text: string) => void;
/**
 * May answer directly or with a promise, as the callers await the result either way.
 */
type Dispatch = (url: string, payload?: unknown) => unknown;

/**
 * The order here is also the order of the lines in the route check.
 */
export const switchEndpoints = [
  { label: '火焰报警', url: 'lr310/setFlameAlarm' },
  { label: '移动即停', url: 'lr310/setStopMove' },
  { label: '提示音', url: 'lr310/setBeepEnable' },
  { label: '红外预热', url: 'lr310/setEnablePreheat' },
  { label: '开盖时停止', url: 'lr310/setGapCheck' },
] as const;
/**
 * Kept apart from the switches because it is called without a payload.
 */
const SETTINGS = 'lr310/refreshConfigs';

export const resultText = (result: unknown) => (result === undefined ? '(无返回值)' : dump(result));

/**
 * Takes whatever was thrown, even null, which couldn't be destructured without the empty object. A
 * code on the error itself wins over one in its data: { data: { code: 7 }, msg: 'gone' } becomes
 * "code=7 msg=gone".
 */
export function errorSummary(error: unknown): string {
  const { code, data, message, msg } = (error ?? {}) as Record<string, unknown>;
  const known = code ?? (isRecord(data) ? data.code : undefined);
  // The || operator also skips an empty message, so the text falls through to msg and finally to
  // the error itself.
  const text = String(message || msg || error);
  return known === undefined ? text : `code=${known} msg=${text}`;
}

interface Answer {
  isOk: boolean;
  code?: unknown;
  body: unknown;
}

/** The endpoints return their answer as JSON text. */
function readAnswer(answer: unknown): Answer {
  let body = answer;
  if (typeof answer === 'string') {
    try {
      body = JSON.parse(answer);
    } catch {
      // Text that isn't JSON counts as a failure without a code; the raw text is kept as the body.
      return { isOk: false, body: answer };
    }
  }
  const code = isRecord(body) ? body.code : undefined;
  // A body without a code counts as success, and so does an endpoint that returns nothing.
  // Otherwise only SUCCESS will do.
  return { isOk: code === undefined || code === 'SUCCESS', code, body };
}

const dataOf = (body: unknown) => (isRecord(body) ? body.data : undefined);

/**
 * Checks that every endpoint answers, even if with a refusal. If a machine is connected, this switches on all of its
 * settings.
 */
export async function checkBridgeRoutes(log: Log, dispatch?: Dispatch): Promise<void> {
  if (!dispatch) return log('✗ window.__orvelBridgeDispatch 不存在，bridge 未装配');
  const urls = [SETTINGS, ...switchEndpoints.map(({ url }) => url)];
  log(`— bridge 路由自检（${urls.length} 条）—`);
  for (const url of urls) {
    try {
      // Spreading an empty list leaves the argument out altogether, instead of passing an
      // undefined payload.
      const payload = url === SETTINGS ? [] : [{ value: true }];
      const { isOk, code, body } = readAnswer(await dispatch(url, ...payload));
      // NO_ACTIVE_DEVICE passes too: the route exists and only the machine is absent. Another
      // refusal, such as ROUTE_NOT_FOUND, gets a cross.
      const mark = isOk || code === 'NO_ACTIVE_DEVICE' ? '✓' : '✗';
      log(`  ${mark} ${url} → ${code ?? resultText(dataOf(body))}`);
    } catch (error) {
      // Caught inside the loop, so that one throwing endpoint doesn't keep the rest from being
      // checked.
      log(`  ✗ ${url} 抛异常（未注册？） → ${errorSummary(error)}`);
    }
  }
}

/**
 * Three ways to break the rule that value is a boolean: a text, nothing at all, and a number that
 * would be truthy.
 */
const WRONG_PAYLOADS = [
  { name: 'value 传字符串', url: 'lr310/setFlameAlarm', payload: { value: 'yes' } },
  { name: 'value 缺失', url: 'lr310/setFlameAlarm', payload: {} },
  { name: 'value 传数字', url: 'lr310/setBeepEnable', payload: { value: 1 } },
];

/**
 * Gives undefined as soon as a level is missing or the list is empty; the caller then shows the
 * code instead.
 */
function firstIssue(body: unknown): unknown {
  const details = isRecord(body) ? body.details : undefined;
  const issues = isRecord(details) ? details.issues : undefined;
  return Array.isArray(issues) ? issues[0]?.message : undefined;
}

export async function checkZodValidation(log: Log, dispatch?: Dispatch): Promise<void> {
  if (!dispatch) return log('✗ bridge 未装配');
  log('— bridge 入参校验（期望全部被拦下）—');
  for (const { name, url, payload } of WRONG_PAYLOADS) {
    try {
      const { code, body } = readAnswer(await dispatch(url, payload));
      // Here the refusal is the good result. Even NO_ACTIVE_DEVICE gets a cross, since it means
      // that the payload got past the validation.
      if (code === 'INVALID_PAYLOAD') log(`  ✓ ${name} 已拦下 → ${firstIssue(body) ?? code}`);
      else log(`  ✗ ${name} 未被拦下 → code=${code ?? '(成功)'}`);
    } catch (error) {
      log(`  ✗ ${name} 抛异常（应为返回错误体） → ${errorSummary(error)}`);
    }
  }
}

const report = (level: string, module: string, type = '', info: unknown = '') => ({
  data: { level, module, type, info },
});

/**
 * The level "warnning" is part of what the parser receives, so changing its spelling changes the
 * test. The thickness in the laser head's label is a hint for the reader; nothing here compares
 * it.
 */
const FRAMES: readonly [name: string, frame: unknown][] = [
  ['盖板打开', report('notice', 'GAP', 'OPEN')],
  ['盖板关闭', report('notice', 'GAP', 'CLOSE')],
  ['机器锁锁定', report('notice', 'MACHINE_LOCK', 'CLOSE')],
  ['激光头 Z=33.5（厚度应回填 10）', report('notice', 'LASER_HEAD', '', { z: 33.5 })],
  ['移动即停告警', report('warnning', 'GYRO_SENSOR')],
  ['火焰告警', report('warnning', 'FIRE_RECOGNITION')],
  ['坏帧（非法 JSON）', '{not json'],
];

/**
 * A tick means only that the parser returned without throwing. Whether a frame had its effect must
 * be seen elsewhere, as the line itself says.
 */
export function checkParserFrames(log: Log, parse?: (frame: unknown) => unknown): void {
  if (!parse) {
    log('✗ ext 不存在或无 deviceCmdParsing（需先连上设备/加载扩展）');
    return;
  }
  log('— 推送帧解析 —');
  for (const [name, frame] of FRAMES) {
    try {
      parse(frame);
      log(`  ✓ ${name} 已投递（看上方回显 / 控制台日志验证效果）`);
    } catch (error) {
      log(`  ✗ ${name} 抛错: ${errorSummary(error)}`);
    }
  }
}

/**
 * Only lists the table's entries, without judging them.
 */
export function checkErrorCodes(log: Log, table?: Record<string, { code: string }>): void {
  if (!table) {
    log('提示：错误码表未挂到全局，改看包内 src/bridge-error（8 个码）');
    return;
  }
  const entries = Object.entries(table);
  log(`— 错误码表（${entries.length} 条）—`);
  for (const [key, { code }] of entries) log(`  ${key} → ${code}`);
}

export async function callRefreshConfigs(log: Log, dispatch?: Dispatch): Promise<void> {
  if (!dispatch) return log('✗ bridge 未装配');
  try {
    const { isOk, code, body } = readAnswer(await dispatch(SETTINGS));
    // Unlike in the route check, NO_ACTIVE_DEVICE is a failure here, because no settings came
    // back.
    log(isOk ? `${SETTINGS} → ${resultText(dataOf(body))}` : `${SETTINGS} ✗ ${code}`);
  } catch (error) {
    log(`${SETTINGS} ✗ ${errorSummary(error)}`);
  }
}

/**
 * Sends the value to the endpoint as it is, so with a connected machine this changes a real
 * setting.
 */
export async function callSwitchEndpoint(
  log: Log,
  dispatch: Dispatch | undefined,
  { url, value }: { url: string; value: boolean },
): Promise<void> {
  if (!dispatch) return log('✗ bridge 未装配');
  try {
    const { isOk, code } = readAnswer(await dispatch(url, { value }));
    log(isOk ? `${url}(${value}) → OK` : `${url}(${value}) ✗ ${code}`);
  } catch (error) {
    log(`${url}(${value}) ✗ ${errorSummary(error)}`);
  }
}
