/*
 * Maps the id of an extension to the sections of its settings page, whose values are translation
 * keys. The order of the properties is the order of the sections, so moving a line moves a
 * section.
 */
import { SettingPageKey } from '../../contract/setting-page';

/** The sections of a settings page in their order, with their titles. */
export type SettingMenu = Readonly<Partial<Record<SettingPageKey, string>>>;

const { BASE, DEVICE_SETTING, PART_INFO, CALIBRATION, CALIBRATION_PV210, CALIBRATION_PV230 } = SettingPageKey;

const filmPrinterMenu = (calibration: SettingPageKey): SettingMenu => ({
  [BASE]: 't7k_app.basic_info',
  [calibration]: 'device.pv210.calibration',
});

const menus: Readonly<Partial<Record<string, SettingMenu>>> = {
  PV210: filmPrinterMenu(CALIBRATION_PV210),
  PV230: filmPrinterMenu(CALIBRATION_PV230),
};

const commonMenu: SettingMenu = {
  [BASE]: 't7k_app.basic_info',
  [DEVICE_SETTING]: 't7k_app.device_setting_1',
  [PART_INFO]: 't7k_app.accessories_info',
  [CALIBRATION]: 't7k_app.parameter_settings',
};

/**
 * PV210 gets two sections, the basic one and its own calibration. An id without an entry gets the
 * four common ones.
 */
export function settingMenuOf(extId: string): SettingMenu {
  return menus[extId] ?? commonMenu;
}
