type DeviceInfo = Readonly<Record<string, unknown>>;

/** The lines that start and end the fan and the air purifier of a job; the user's purifier gear is remembered. */
export function accessoryGcode(
  deviceInfo: DeviceInfo,
  storage: Pick<Storage, 'getItem'>,
): { head: string; tail: string } {
  const fan = deviceInfo.FAN_INFO_KEY as { fanWrokMode?: number } | undefined;
  let fanGear = Number(deviceInfo.defaultFanGear) || 3;
  if (fan?.fanWrokMode === 1 && fanGear > 1) fanGear--;
  return {
    head: `M9064 B${fanGear}\nM9039 C${purifierGearOf(deviceInfo, storage)}`,
    tail: 'M9064 B0\nM9039 C0',
  };
}

/** The gear in which the air purifier works during a job. */
export function purifierGearOf(deviceInfo: DeviceInfo, storage: Pick<Storage, 'getItem'>): number {
  const purifier = deviceInfo.PURIFIER_INFO_KEY as { snCode?: string | null } | null | undefined;
  const remembered = Number.parseInt(storage.getItem(`auto_purifier_gear_${purifier?.snCode}`) ?? '', 10);
  return Number.isNaN(remembered) ? Number(deviceInfo.defaultPurifierGear) || 2 : remembered;
}

export interface AirAssistConfig {
  CUT_AIR_ASSIST?: number;
  CUT_AIR_ASSIST_MAX?: number;
  CUT_AIR_ASSIST_V2?: number;
  SCORE_AIR_ASSIST?: number;
  SCORE_AIR_ASSIST_V2?: number;
}

export interface AirAssistSettings {
  hardwareUsable: boolean;
  /** The second version of the air pump; its cut setting is a percentage. */
  v2Usable: boolean;
  score?: number;
  cut?: number;
}

/** The air flow for cutting and for scoring; undefined without an air assist. */
export function airAssistValues(
  config: AirAssistConfig,
  { hardwareUsable, v2Usable, score, cut }: AirAssistSettings,
): (number | undefined)[] {
  if (v2Usable) {
    const { CUT_AIR_ASSIST_MAX: max = 0, SCORE_AIR_ASSIST_V2 } = config;
    return [((cut || 100) / 100) * max, score || SCORE_AIR_ASSIST_V2];
  }
  if (hardwareUsable) return [cut ?? config.CUT_AIR_ASSIST, score ?? config.SCORE_AIR_ASSIST];
  return [];
}
