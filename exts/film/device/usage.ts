/*
 * Builds a flat snapshot from what is already known of the printer and its connection, without
 * asking the printer; a setting it hasn't told stays undefined.
 */
import type { FilmPrinter } from '../film-printer';

/** What the usage statistics know of a film printer, by their own names. */
export function usageOf({ deviceInfo: info, connectType, id, version }: FilmPrinter) {
  // `version` comes from the device info and is turned into text, while `extVersion` is the
  // extension's own, passed on unchanged.
  return {
    power: info.power,
    connectType,
    extId: id,
    name: info.name,
    snCode: info.snCode,
    standByTime: info.standByTime,
    version: String(info.version),
    extVersion: version,
    workTime: info.timeModeWorking,
    workTimes: info.numWorking,
    runningTime: info.timeSystemWork,
    cuttingCount: info.numKnifeCut,
    automaticCutting: info.autoKnifeCut,
    nozzleCompensation: info.isNozzleCompensate,
    wipingReminder: info.cleanRemindDay,
    replaceReminder: info.fittingRemindDay,
    inkLowAlert: info.inkInsufficientEventPost,
    wasteLnkMonitoring: info.wasteTankEventPost,
    filmLowAlert: info.filmInsufficientEventPost,
    filmCollectiongAlert: info.filmCollectEventPost,
    tempHumidityAlert: info.tempHumidityEventPost,
  };
}
