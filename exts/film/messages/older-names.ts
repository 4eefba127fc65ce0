/*
 * Makes alarm texts available under second keys. Each row of the list names an alarm and two older
 * names, and the function copies that alarm's title and content to them, so a further older name
 * needs no more than a new row. The texts passed in must already have the model in their keys, as
 * in `device.pv210.GAP_OPEN.title`. The result holds the older keys alone and the table passed in
 * stays as it was, so the caller has to merge the two.
 */
import type { MessageTable } from '@/ext-framework/messages/catalogue';

/** The names under which older pages ask for an alarm's title and content. */
const alarmNames: readonly (readonly [alarm: string, title: string, content: string])[] = [
  ['INK_STACK_OPEN', 'stack_failed_engage', 'device_contact_sales'],
  ['INK_STACK_OPEN', 'ink_stack_close_error', 'ink_stack_close_error_content'],
  ['BOARDS_ELEMENT_NOT_FOUND', 'board_communication_failure', 'device_contact_sales_14'],
  ['BOARDS_ELEMENT_NOT_FOUND', 'board_commu_error', 'board_commu_error_content'],
  ['SMOKE_FAN_FIND_EXCEPTION', 'exhaust_fan_exceptions', 'device_contact_sales_2'],
  ['SMOKE_FAN_FIND_EXCEPTION', 'exhaust_fan_error', 'exhaust_fan_error_content'],
  ['WORK_HEAD_ELEMENT_NOT_FOUND', 'print_head_detected', 'device_contact_sales_3'],
  ['WORK_HEAD_ELEMENT_NOT_FOUND', 'no_print_error', 'no_print_error_content'],
  ['HEATER_HEATING_ABNORMAL', 'shaker_oven_heating', 'device_contact_sales_4'],
  ['HEATER_HEATING_ABNORMAL', 'heating_error', 'heating_error_content'],
  ['KNIFE_COMPENSATE_FIND_EXCEPTION', 'cutting_module_exceptions', 'device_contact_sales_5'],
  ['KNIFE_COMPENSATE_FIND_EXCEPTION', 'film_hole_error', 'film_hole_error_content'],
  ['HEATER_FILM_JAMMED', 'dtf_film_jam', 'device_contact_sales_6'],
  ['HEATER_FILM_JAMMED', 'film_jam_error', 'film_jam_error_content'],
  ['HEATER_FILM_JAMMED', 'dtf_film_heating', 'please_contact_sales_3'],
  ['HEATER_CONVERGE_FAILED', 'misalignment', 'device_contact_sales_7'],
  ['HEATER_CONVERGE_FAILED', 'misalignment_error', 'misalignment_error_content'],
  ['WORK_HEAD_HOME_EXCEPTION', 'failed_return_origin', 'device_contact_sales_8'],
  ['WORK_HEAD_HOME_EXCEPTION', 'head_origin_error', 'head_origin_error_content'],
  ['WORK_HEAD_MOVE_EXCEPTION', 'raster_reading_exceptions', 'device_contact_sales_9'],
  ['WORK_HEAD_MOVE_EXCEPTION', 'raster_reading_error', 'raster_reading_error_content'],
  ['CAR_POWER_FIND_EXCEPTION', 'print_head_carriage', 'device_contact_sales_10'],
  ['CAR_POWER_FIND_EXCEPTION', 'car_power_error', 'car_power_error_content'],
  ['WORK_HEAD_TMP_HIGH', 'carriage_board_overtemperature', 'device_contact_sales_11'],
  ['WORK_HEAD_TMP_HIGH', 'head_overtemp_error', 'head_overtemp_error_content'],
  ['CONTROLLER_TMP_HIGH', 'cpu_overtemperature', 'device_contact_sales_12'],
  ['CONTROLLER_TMP_HIGH', 'cpu_overtemp_error', 'cpu_overtemp_error_content'],
  ['INK_BOTTLE_VALUE_LOW', 'ink_insufficient', 'refill_ink_timely'],
  ['INK_BOTTLE_VALUE_LOW', 'ink_insufficient_error', 'ink_insufficient_content'],
  ['FILM_VALUE_LOW', 'dtf_film_insufficient', 'please_replace_timely'],
  ['FILM_VALUE_LOW', 'film_insufficient_error', 'film_insufficient_error_content'],
  ['POWDER_VALUE_LOW', 'melt_powder_insufficient', 'refill_powder_timely'],
  ['POWDER_VALUE_LOW', 'powder_insufficient_error', 'powder_insufficient_content'],
  ['FILM_KNIFE_FIND_EXCEPTION', 'cutting_exceptions', 'please_contact_sales'],
  ['FILM_KNIFE_FIND_EXCEPTION', 'cutting_error', 'cutting_error_content'],
  ['HEATER_FILM_FULL', 'delivery_slot_full', 'oops_dtf_films'],
  ['HEATER_FILM_FULL', 'film_full_error', 'film_full_content'],
  ['HEAD_COLLISION_CLOSE', 'bump_exceptions', 'please_contact_sales_2'],
  ['HEAD_COLLISION_CLOSE', 'bump_exceptions_error', 'bump_exceptions_error_content'],
  ['GAP_OPEN', 'lid_not_closed', 'closed_please_close'],
  ['GAP_OPEN', 'lid_open_error', 'lid_open_error_content'],
  ['SEWAGE_TANK_ELEMENT_NOT_FOUND', 'no_waste_error', 'detected_please_install'],
  ['SEWAGE_TANK_ELEMENT_NOT_FOUND', 'no_waste_error', 'no_waste_error_content'],
  ['CAMERA_ELEMENT_NOT_FOUND', 'camera_exceptions', 'device_contact_sales_13'],
  ['CAMERA_ELEMENT_NOT_FOUND', 'camera_error', 'camera_error_content'],
  ['CLEAN_TANK_VALUE_LOW', 'clear_water_insufficient', 'refill_clear_water'],
  ['CLEAN_TANK_VALUE_LOW', 'liquid_insufficient_error', 'liquid_insufficient_error_content'],
  ['SEWAGE_TANK_VALUE_HIGH', 'water_tank_full', 'please_empty_timely'],
  ['SEWAGE_TANK_VALUE_HIGH', 'waste_full_error', 'waste_full_error_content'],
  ['MASTER_TEMP_VALUE_HIGH', 'high_temp_error', 'high_temp_error_content'],
  ['MASTER_TEMP_VALUE_LOW', 'low_temp_error', 'low_temp_error_content'],
  ['MASTER_HUMITY_VALUE_HIGH', 'high_humity_error', 'high_humity_error_content'],
  ['MASTER_HUMITY_VALUE_LOW', 'low_humity_error', 'low_humity_error_content'],
  ['MASTER_TEMP_VALUE_TOO_HIGH', 'excessively_high_temp_error', 'excessively_high_temp_error_content'],
  ['MASTER_TEMP_VALUE_TOO_LOW', 'excessively_low_temp_error', 'excessively_low_temp_error_content'],
];

/**
 * Stands before the keys that are read as well as those that are written, so no older names arise
 * for another model. It ends with the dot because the names are appended directly.
 */
const PREFIX = 'device.pv210.';

/** Texts that have a second name, under that name. */
export function underOlderNames(texts: MessageTable): MessageTable {
  // This key belongs to no alarm and its source has no `.title` or `.content`, so it can't be a
  // row of the list and is set here.
  const named: MessageTable = { [`${PREFIX}否`]: texts[`${PREFIX}feathering_suitable_printing`]! };
  // An alarm may have several rows, each adding its own pair of names. If an older name occurs
  // twice, the later row wins; `no_waste_error` does, but both rows take it from the same alarm,
  // so the text is the same.
  for (const [alarm, title, content] of alarmNames) {
    // From the row of `GAP_OPEN` with `lid_not_closed`, `device.pv210.lid_not_closed` gets the
    // text of `device.pv210.GAP_OPEN.title`. The `!` checks nothing at run time, so an alarm in
    // the list needs both of its texts in the table.
    named[PREFIX + title] = texts[`${PREFIX}${alarm}.title`]!;
    // In the same row, `device.pv210.closed_please_close` gets the text of
    // `device.pv210.GAP_OPEN.content`.
    named[PREFIX + content] = texts[`${PREFIX}${alarm}.content`]!;
  }
  return named;
}
