import { createTaggedLogger } from './log';
import { nameSet, type ValueOf } from './value-set';

/**
 * Failed checks before an action, for which the native side has its own texts. A `BusinessError` may have other codes, too.
 */
export const CheckKey = nameSet(
  'COMMON_DISCONNECTED',
  'COMMON_BUSY',
  'COMMON_FLAMMABILITY',
  'COMMON_FILE_TOO_LARGE',
  'COMMON_NO_KEY_LOCK',
  'COMMON_CLOUD_ONLY',
  'COMMON_RESET_FAIL',
  'COMMON_OPERATION_FAIL',
  'LR_GAP_OPEN',
  'LR_FOCUSING',
  'LR_MEASURING',
  'LR_NO_BACKGROUND',
  'LR_FOCUS_FAIL',
  'LR_FOCUS_INTERRUPT',
  'LR_TAKE_PHOTO_FAIL',
  'LR_CALIB_ENGRAVE_FAIL',
  'LR_CALIB_RESET_FAIL',
  'LR_CALIB_ALIGN_FAIL',
  'LR_CALIB_WALK_BORDER_FAIL',
  'LR_MD_ENABLED',
  'LR_MD_KEY_NOT_DETECTED',
  'LR_MD_DOOR_OPEN',
  'LR_MD_POWERING_ON',
  'LR_MD_LASER_WARMING',
  'FENNOWM_NEED_RESET',
);
export type CheckKey = ValueOf<typeof CheckKey>;

export const TOAST_TYPES = ['success', 'error', 'warning', 'info'] as const;

/** An instruction to the native side. */
export interface BridgeUiHandler {
  type: 'toast';
  data: { text: string; type: (typeof TOAST_TYPES)[number] };
}

const PROTOCOL_CODES = ['SUCCESS', 'ROUTE_NOT_FOUND', 'INVALID_PAYLOAD', 'INTERNAL_ERROR', 'TIMEOUT'];
const logger = createTaggedLogger('[BridgeRpc]');

/** An expected failure: a device action was refused, and `code` says why. */
export class BusinessError extends Error {
  override readonly name = 'BusinessError';

  constructor(
    readonly code: string,
    message: string,
    readonly handlers?: BridgeUiHandler[],
  ) {
    super(message);
    if (typeof code !== 'string' || !code || PROTOCOL_CODES.includes(code)) {
      logger.warn(`BusinessError code "${code}" 与协议保留码冲突（${PROTOCOL_CODES.join('/')}）`);
    }
  }
}

/** Also true for errors from separately built modules, which have their own copy of the class. */
export function isBusinessError(value: unknown): value is BusinessError {
  if (value instanceof BusinessError) return true;
  const { name, code } = (value ?? {}) as Partial<BusinessError>;
  return name === 'BusinessError' && typeof code === 'string';
}
