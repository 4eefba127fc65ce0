const failures = {
  PROCESS_PARAMS_NOT_READY:
    '元素级加工参数尚未就绪（内存 device JSON 与磁盘 vyx canvas 不同步），本轮估时中止',
  NO_PROCESSABLE_ELEMENT: '当前画布没有可加工元素，本轮估时中止',
  CALCULATE_GCODE_FAILED: 'calculateGCode 未产出预估数据，本轮估时中止',
};

/** `retryable` means that the same project may succeed a moment later. */
export function createParseDataError(code: keyof typeof failures): Error {
  const error = new Error(`[PV220][${code}] ${failures[code]}`);
  return Object.assign(error, { code, retryable: code === 'PROCESS_PARAMS_NOT_READY' });
}
