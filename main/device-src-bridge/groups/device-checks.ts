import { BusinessError } from '@/common/business-error';
import { failureText } from '@/common/failure-text';
import { createTaggedLogger } from '@/common/log';
import type { DeviceChecker, SurfaceExt } from './surface-ext';

export const checkLogger = createTaggedLogger('[加工前置检查]');

export interface CheckOutcome {
  canUpload: 0 | 1;
  /** The name of the check that refused, or the empty text. */
  failedKey: string;
  /** The check's code for the native side, if it has one. */
  code?: string;
}

const PASSED: CheckOutcome = { canUpload: 1, failedKey: '' };

/** The code of a check. Without a code the native side shows a general text. */
export function codeOfCheck(ext: SurfaceExt, key: string): string | undefined {
  const code = ext.resolveCheckCode(key);
  if (!code) checkLogger.warn('检查项没有对应的错误码，原生侧将使用通用文案', key);
  return code;
}

/** Models without a process manager know only this one answer of the user. */
export const knownAnswers = (keys: readonly string[]) => ({
  ignoreKeys: keys.filter((key) => key === 'flammability'),
});

function blockedBy(ext: SurfaceExt, failedKey: string): CheckOutcome {
  return { canUpload: 0, failedKey, code: codeOfCheck(ext, failedKey) };
}

/** Runs the checks of an action, but not the action. */
export function checkDeviceConfig(
  ext: SurfaceExt,
  action: string,
  ignoredKeys: string[],
): Promise<CheckOutcome> {
  return ext.processManager ? checkByRules(ext, action, ignoredKeys) : checkByExt(ext, action, ignoredKeys);
}

async function checkByExt(ext: SurfaceExt, action: string, ignoredKeys: string[]): Promise<CheckOutcome> {
  if (action !== 'uploadGCode' || !ext.checkDataBeforeProcess) {
    checkLogger.log(`${action}: 检查推迟到执行时进行`);
    return PASSED;
  }
  const kept = ignoredKeys.filter((key) => key !== 'flammability');
  if (kept.length) checkLogger.warn(`${action}: 无法跳过的检查项`, kept);
  try {
    await ext.checkDataBeforeProcess(knownAnswers(ignoredKeys));
    return PASSED;
  } catch (failure) {
    const { code, key } = (failure ?? {}) as { code?: unknown; key?: unknown };
    if (code === -1) return blockedBy(ext, typeof key === 'string' ? key : '');
    // The upload itself makes the check again.
    checkLogger.warn(`${action}: 检查异常，交由上传步骤处理`, failureText(failure));
    return PASSED;
  }
}

async function checkByRules(ext: SurfaceExt, action: string, ignoredKeys: string[]): Promise<CheckOutcome> {
  const checker = ext.checker?.device;
  const config = configOf(checker, action);
  const rules = checker?.rules;
  if (!config || !rules) {
    const known = Object.keys(checker?.configs ?? {});
    checkLogger.error(`device checker ${action} config not found`, { hasChecker: Boolean(checker), known });
    throw new BusinessError('CHECKER_CONFIG_NOT_FOUND', `device checker ${action} config not found`);
  }
  const keys = keysOf(config, ext).filter((key) => !ignoredKeys.includes(key));
  await checker.beforeCheck?.(ext, keys);
  for (const key of keys) {
    const rule = rules[key];
    if (!rule?.check) {
      checkLogger.warn(`${action}: 检查项缺少规则，已跳过`, key);
      continue;
    }
    // These checks are left to the upload itself.
    if (rule.isOfJob || (await rule.check(ext, [])) !== true) continue;
    await rule.handler?.(ext);
    return blockedBy(ext, key);
  }
  return PASSED;
}

type CheckConfig = NonNullable<DeviceChecker['configs']>[string];

/** `hasOwn`, because the action's name comes from the native side. */
function configOf(checker: DeviceChecker | undefined, action: string): CheckConfig | undefined {
  const configs = checker?.configs ?? {};
  return Object.hasOwn(configs, action) ? configs[action] : undefined;
}

function keysOf({ keys = [] }: CheckConfig, ext: SurfaceExt): readonly string[] {
  return typeof keys === 'function' ? keys(ext) : keys;
}

export interface CheckReport {
  key: string;
  /** Null if the check itself has failed. */
  blocked: boolean | null;
  error?: string;
}

/** For developers: runs all checks of an upload, also after one has refused, and returns their results. */
export async function debugUploadChecks(ext: SurfaceExt): Promise<{ keys: string[]; checks: CheckReport[] }> {
  const checker = ext.checker?.device;
  const config = configOf(checker, 'uploadGCode');
  if (!config) {
    throw new BusinessError('UPLOAD_GCODE_CONFIG_NOT_FOUND', 'device checker uploadGCode config not found');
  }
  const keys = [...keysOf(config, ext)];
  const checks: CheckReport[] = [];
  for (const key of keys) {
    const rule = checker!.rules?.[key];
    if (!rule?.check) {
      checks.push({ key, blocked: null, error: 'rule.check missing' });
      continue;
    }
    try {
      checks.push({ key, blocked: Boolean(await rule.check(ext, [])) });
    } catch (error) {
      checks.push({ key, blocked: null, error: failureText(error) });
    }
  }
  return { keys, checks };
}
