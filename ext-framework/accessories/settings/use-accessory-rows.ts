/*
 * Computes the accessory cards of a settings page from the current purifier record. A purifier
 * with an id gets cards for itself, its filters and its firmware; without one, the paired but
 * absent accessories are shown, or else the search. The cards follow two pieces of shared state,
 * the search's reactive state and the list of absent accessories, which is loaded again when the
 * purifier's id changes. Ignoring an accessory and changing the gear both go through one helper
 * that turns a failure into a message.
 */
import { computed, shallowRef, watch } from 'vue';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { askForThisJob } from '../../core/checks/ask-for-this-job';
import { WidgetBuilder } from '../../widgets/form/widget-builder';
import type { WidgetRecord } from '../../widgets/form/widget-props';
import { card } from '../../widgets/settings-page/card';
import { translate } from '../../widgets/translate';
import { userConfirms } from '../../widgets/user-confirms';
import { AccessoryConnectStatus, type AccessoryEntry, type PurifierRecord } from '../accessory-service';
import { getAccessoryDocUrl } from '../doc-links';
import { accessoryName, faultsOf } from '../purifier/parsers';
import { purifierOf } from '../purifier/purifier-record';
import { purifierFirmwareRow } from './purifier-firmware-row';
import { useAccessorySearch } from './use-accessory-search';

/** In the order in which the purifier reports them. */
const FILTERS = [
  'device.plugin.preFilterLife',
  'device.plugin.mediumFilterLife',
  'device.plugin.activatedCarbonLife',
  'device.plugin.carbonClothLife',
  'device.plugin.highEfficiencyFilterLife',
];
/** In percent. Below this a filter should be replaced. */
const USED_UP = 10;

/**
 * The option for automatic control: gearRow selects it for a gear that starts with 'C', and sends
 * it as the number 5.
 */
const AUTO = 5;

/** What the user has to prepare for a search. */
const HINTS = ['device.plugin.machine_connection_machine', 'device.plugin.connectionReminder'];

const nameOf = (entry: Partial<AccessoryEntry>) => accessoryName(entry, translate);

/** The rows of a settings page about the accessories that are paired with the machine. */
export function useAccessoryRows(ext: DeviceExtBase) {
  // Created outside the computed, so that a new computation doesn't reset a running search. It
  // registers a dispose hook and a watcher, so call this within an effect scope such as a
  // component's setup.
  const search = useAccessorySearch(ext);
  const { absent, refresh } = useAbsentAccessories(ext);
  return computed((): WidgetRecord[] => {
    const purifier = purifierOf(ext);
    if (!purifier?.id) {
      // The search is offered only when no absent accessory is known, which is also the case
      // before the list has loaded.
      return absent.value.length
        ? absent.value.map((entry) => card([ownRow(ext, entry, refresh)], `absent-${entry.id}`))
        : [card(searchRows(search), 'accessory-search')];
    }
    return [
      card([ownRow(ext, purifier), ...faultRows(purifier), gearRow(ext, purifier)], 'purifier'),
      card(filterRows(purifier), 'purifier-filters'),
      card([purifierFirmwareRow(ext, purifier)], 'purifier-firmware'),
    ];
  });
}

/** Accessories that are paired, but switched off or out of reach. */
function useAbsentAccessories(ext: DeviceExtBase) {
  const absent = shallowRef<AccessoryEntry[]>([]);
  async function refresh() {
    // A failed request counts as an empty list. The array is replaced as a whole, because a
    // shallowRef doesn't notice changes inside it.
    absent.value = purifierOf(ext)?.id ? [] : await ext.getConnectedList().catch(() => []);
  }
  watch(() => purifierOf(ext)?.id, refresh, { immediate: true });
  return { absent, refresh };
}

function searchRows({ state, search, pair }: ReturnType<typeof useAccessorySearch>): WidgetRecord[] {
  // Read while the computed runs, so a change of any of the three builds the rows again.
  const { isSearching, found, pairing } = state;
  return [
    WidgetBuilder.Button({
      labelProps: {
        title: 'device.plugin.no_accessory_connected',
        bottomTips: HINTS.map((key) => translate(key)).join('<br>'),
      },
      value: translate('device.plugin.add_new_accessory'),
      size: 'small',
      loading: isSearching,
      testid: 'setting-search-accessory-btn',
      click: search,
    }),
    ...found.map((entry) =>
      WidgetBuilder.Button({
        id: entry.id,
        labelProps: { title: nameOf(entry) },
        value: translate('device.plugin.connect'),
        size: 'small',
        loading: pairing === entry.id,
        disabled: pairing !== '',
        testid: 'setting-connect-accessory-btn',
        click: () => pair(entry, nameOf(entry)),
      }),
    ),
  ];
}

/**
 * Absent accessories need onIgnored: the purifier's id is undefined before and after, so the
 * watcher wouldn't reload their list.
 */
function ownRow(ext: DeviceExtBase, purifier: PurifierRecord, onIgnored?: () => unknown): WidgetRecord {
  const { id, cover, connectedStatus } = purifier;
  return WidgetBuilder.AccessoryInfo({
    id,
    name: nameOf(purifier),
    cover: String(cover ?? ''),
    connectedStatus: ext.connected ? connectedStatus : AccessoryConnectStatus.DEFAULT,
    // Runs onIgnored after a refusal or a failed deletion too, as ignore resolves in these cases
    // as well.
    click: () => ignore(ext, purifier).then(onIgnored),
  });
}

async function ignore(ext: DeviceExtBase, purifier: PurifierRecord): Promise<void> {
  const question = {
    title: translate('device.plugin.confirmIgnore', { deviceName: nameOf(purifier) }),
    message: translate('device.plugin.ignoreAccessoryWarning'),
    confirmButtonText: translate('device.common.confirm'),
    cancelButtonText: translate('device.common.cancel'),
  };
  // The question closes when a job begins, which needs the purifier.
  const isConfirmed = await askForThisJob(ext, (signal) => userConfirms({ ...question, signal }));
  if (isConfirmed) await attempt(ext, () => ext.deletePurifier(purifier.id));
}

/**
 * Resolves even when the action fails, so a caller can't tell the outcome from it.
 */
async function attempt(ext: DeviceExtBase, action: () => Promise<unknown>): Promise<void> {
  try {
    await action();
  } catch (error) {
    ext.logError('accessory settings', error);
    ext.message.error('t7k_app.failed_please_try');
  }
}

/** Without a known gear the row is hidden, as it would show the purifier as switched off. */
function gearRow(ext: DeviceExtBase, { purifierGear = '' }: PurifierRecord): WidgetRecord {
  // A gear of 'A3' would select 3, as the first character is cut off, and one starting with 'C'
  // selects 5.
  return WidgetBuilder.Gear({
    hidden: !purifierGear,
    labelProps: { title: 'device.plugin.purifierMode' },
    value: purifierGear.startsWith('C') ? AUTO : purifierGear.slice(1),
    range: [0, 1, 2, 3, 4, AUTO].map((level) => ({
      id: String(level),
      label: level === AUTO ? translate('device.plugin.autoControl') : String(level),
    })),
    testid: 'setting-purifier-gear',
    change: ({ id }) => attempt(ext, () => ext.setPurifierGear(Number(id))),
  });
}

/**
 * A fault 'AB1' would look up 'm9039_ab1', as the text keys are in lower case.
 */
function faultRows({ exception }: PurifierRecord): WidgetRecord[] {
  return faultsOf(exception).map((fault) =>
    WidgetBuilder.Label({
      id: fault,
      title: 'device.plugin.abnormalReminder',
      bottomTips: `device.plugin.error.m9039_${fault.toLowerCase()}.content`,
      testid: 'setting-purifier-fault',
    }),
  );
}

function filterRows({ cartridgeLifeList = [] }: PurifierRecord): WidgetRecord[] {
  return FILTERS.map((title, at) => {
    // Matched by position alone, so the order of FILTERS must stay. A list of three values leaves
    // the last two filters with '-'.
    const life = cartridgeLifeList[at];
    // At 9 the row gets the link to buy a filter, at 10 it doesn't. An unknown life never counts
    // as used up.
    const isUsedUp = life !== undefined && life < USED_UP;
    return WidgetBuilder.Text({
      labelProps: { title },
      content: Number.isFinite(life) ? `${life}%` : '-',
      ...(isUsedUp && {
        link: translate('device.plugin.goBuy'),
        url: getAccessoryDocUrl('docVentraFilterPurchase'),
      }),
    });
  });
}
