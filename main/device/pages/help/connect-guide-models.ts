/*
 * Holds the guides for connecting each machine model as plain data: a model has its ways to
 * connect, each way its help items, and each item its steps in the order of reading. Small
 * builders put these together, so that models with the same procedure differ only in their
 * pictures and first text. The list is built once when the module loads and holds message keys,
 * not finished texts.
 */
import type { GuidePicture } from './guide-pictures';

/** A text, an emphasised text, or a picture. Texts are message keys. */
export type GuideStep = { desc: string } | { attention: string } | { image: GuidePicture };

export interface HelpItem {
  title: string;
  steps: GuideStep[];
}

/**
 * One way to connect a machine. The name is shown text rather than a message key, unlike the
 * titles and texts in its help.
 */
export interface ConnectionType {
  name: string;
  icon: string;
  help: HelpItem[];
}

/**
 * Both lists are typed as having at least one entry, so the first one can be read without a check
 * for undefined. An empty list does not compile.
 */
export interface ConnectGuideModel {
  name: string;
  /**
   * Models that share a guide stand in one entry, as LR320 and LR330 do.
   */
  deviceCodes: readonly [string, ...string[]];
  connections: readonly [ConnectionType, ...ConnectionType[]];
}

/**
 * Adds the prefix, so text('quintel') becomes t7k_app.quintel. Keys without this prefix must be
 * written as a whole { desc } step, as the two Tarvo models do.
 */
const text = (key: string): GuideStep => ({ desc: `t7k_app.${key}` });
const picture = (image: GuidePicture): GuideStep => ({ image });
/**
 * The steps keep the order of the arguments, so a picture belongs directly after the text it
 * illustrates.
 */
const item = (key: string, ...steps: GuideStep[]): HelpItem => ({ title: `t7k_app.${key}`, steps });

const wifi = (...help: HelpItem[]): ConnectionType => ({ name: 'Wifi', icon: 'wifi', help });

/**
 * The cable and port pictures go into the first help item, each after its text: first step, cable,
 * kiosk text, port. The connected picture is the only step of the second item.
 */
interface UsbPictures {
  cable: GuidePicture;
  port: GuidePicture;
  connected: GuidePicture;
}

/** How to connect the cable: first to the machine, then to the phone or terminal. */
function usb(first: GuideStep, { cable, port, connected }: UsbPictures, ...rest: HelpItem[]): ConnectionType {
  return {
    name: 'USB',
    icon: 'usb',
    help: [
      item('device_terminal_device', first, picture(cable), text('self_service_kiosk'), picture(port)),
      item('usb_connected_device_2', picture(connected)),
      ...rest,
    ],
  };
}

/**
 * One object shared by the USB guides of four models, so a change to it at run time would show in
 * all of them. It is passed as a further item, which makes three for those models, while Velmora
 * leaves it out and has two. The builders it calls are constants and must stand above it, because
 * it is built while the module loads.
 */
const timedOut = item('connection_timed_connection', text('try_adding_device'));

/** For lasers that show their network on their own display. */
const laserWifi = (bluetooth: GuidePicture, terminal: GuidePicture, done: GuidePicture) =>
  wifi(
    item(
      'connect_terminal_device',
      text('open_popup_select'),
      picture('connectHelper1'),
      text('open_popup_select_2'),
      picture('connectHelper2'),
    ),
    item(
      'connect_machine_device',
      text('mode_bluetooth_mode'),
      picture('connectHelper3'),
      text('mode_bluetooth_mode_1'),
      { attention: 't7k_app.mode_bluetooth_mode_2' },
      picture(bluetooth),
      text('4_terminal_device'),
      picture(terminal),
      text('5_enter_current'),
      picture('connectHelper6'),
    ),
    item('click_completed_connect', picture(done)),
  );

/** In the order of the list. */
export const connectGuideModels: readonly [ConnectGuideModel, ...ConnectGuideModel[]] = [
  {
    name: 'Sablo Max',
    deviceCodes: ['LR320', 'LR330'],
    connections: [
      laserWifi('connectHelper4', 'connectHelper5', 'connectHelper7'),
      usb(
        text('sablo_max'),
        { cable: 'connectHelper8', port: 'connectHelper15', connected: 'connectHelper9' },
        timedOut,
      ),
    ],
  },
  {
    name: 'Quintel',
    deviceCodes: ['LR380'],
    connections: [
      laserWifi('connectHelper10', 'connectHelper11', 'connectHelper12'),
      usb(
        text('quintel'),
        { cable: 'connectHelper13', port: 'connectHelper15', connected: 'connectHelper14' },
        timedOut,
      ),
    ],
  },
  {
    name: 'Velmora',
    deviceCodes: ['PV210'],
    connections: [
      wifi(
        item('fi_terminal_device', picture('connect_helper_dtf_wifi_step1')),
        item('select_devices_wlan', picture('connect_helper_dtf_wifi_step2')),
      ),
      usb(text('1_velmora'), {
        cable: 'connect_helper_dtf_usb_step1',
        port: 'connect_helper_dtf_usb_step2',
        connected: 'connect_helper_dtf_usb_step3',
      }),
    ],
  },
  {
    name: 'Tarvo',
    deviceCodes: ['LR360'],
    connections: [
      usb(
        { desc: 't7k_1_tarvo_device' },
        {
          cable: 'connect_helper_lr360_usb_step1',
          port: 'connect_helper_dtf_usb_step2',
          connected: 'connect_helper_lr360_usb_step3',
        },
        timedOut,
      ),
    ],
  },
  {
    name: 'Tarvo Max UV',
    deviceCodes: ['LR390'],
    connections: [
      usb(
        { desc: 't7k_tarvo_max_uv' },
        {
          cable: 'connect_helper_lr390_usb_step1',
          port: 'connect_helper_dtf_usb_step2',
          connected: 'connect_helper_lr390_usb_step3',
        },
        timedOut,
      ),
    ],
  },
];
