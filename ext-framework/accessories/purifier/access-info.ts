/*
 * Turns the accessory functions of the app into text commands and their replies into lists and
 * records. Questions go through the channel's read side, where equal ones share an answer; changes
 * go through its write side, which overtakes waiting reads and outdates earlier answers. Most
 * commands are addressed to the dongle, while the purifier's information and gear use the
 * purifier's own route. The fan's timeout is no accessory command at all but a setting of the
 * machine.
 */
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { sendSettings } from '../../core/base/write-settings';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { accLog } from '../accessory-log';
import type { AccessoryCommands, AccessoryEntry } from '../accessory-service';
import type { Clock } from '../clock';
import type { CommandChannel } from '../command/command-channel';
import { dongleRoute, purifierRoute } from '../command/frame';
import { type PurifierInfo, parsePartList, parsePurifierInfo } from './parsers';
import { purifierOf } from './purifier-record';

const DONGLE = 'dongle';
const PURIFIER = 'purifier';

const LIST_RETRY_MS = 300;
/** After it is switched on, a purifier answers before it knows its own version. */
export const purifierInfoRetryDelays = [300, 600, 1000];

/**
 * One digit is enough. An empty version, or a placeholder made of letters, counts as not ready.
 */
const isVersionReady = ({ purifierVersion }: PurifierInfo) => /\d/.test(purifierVersion);

type AccessExt = Pick<
  DeviceExtBase,
  | 'id'
  | 'apis'
  | 'off'
  | 'on'
  | 'renewSettings'
  | 'runs'
  | 'settingsForm'
  | 'deviceInfo'
  | 'updateDeviceInfo'
  | 'logInfo'
>;

/** The commands of the dongle and the purifier. */
export function createAccessInfo(ext: AccessExt, channel: CommandChannel, clock: Clock): AccessoryCommands {
  const ask = (command: string) => channel.readAccessoryCommand(command, dongleRoute);
  const tell = (command: string) => channel.writeAccessoryCommand(command, dongleRoute);

  // Silence and the word "none" both give an empty list, so callers can't tell them apart here.
  function readList(title: string, reply: string): AccessoryEntry[] {
    if (!reply || reply === 'none') {
      accLog(ext, DONGLE, `${title} => empty`);
      return [];
    }
    const entries = parsePartList(reply);
    accLog(ext, DONGLE, `${title} => ${entries.length} item(s)`, reply);
    return entries;
  }

  // Asks twice at most. An empty answer is never stored by the channel, so the second question
  // can't be met with the first one's silence.
  async function askConnected(): Promise<string> {
    const reply = await ask('M9098');
    if (reply) return reply;
    accLog(ext, DONGLE, 'connected list empty, retry once');
    await clock.sleep(LIST_RETRY_MS);
    return ask('M9098');
  }

  // The raw reply comes along because the parsed record alone doesn't show whether the purifier
  // was silent or only had no version yet.
  async function readPurifier(): Promise<{ reply: string; info: PurifierInfo }> {
    const reply = await channel.readAccessoryCommand('M9033', purifierRoute);
    return { reply, info: parsePurifierInfo(reply) };
  }

  return {
    setBluetoothScanOn: () => tell('M9091 E1 D180'),
    setBluetoothScanOff: () => tell('M9091 E0'),
    setConnect: (mac) => tell(`M9093 A${mac} B1`),
    getPartList: async () => readList('scan list', await ask('M9092 T5000')),

    async deletePart(mac) {
      const answer = await tell(`M9097 A${mac}`);
      // An empty answer may mean that the dongle has only repeated the command. If it doesn't answer another question
      // either, it has not heard it.
      if (!answer && !(await askConnected())) raiseCommonError(CommonError.OPERATION_FAIL);
      return answer;
    },

    getConnectedList: async () => readList('connected list', await askConnected()),

    // Reads once and then up to three times more, with pauses of 300, 600 and 1000 ms. If the
    // version is still missing after that, the last record is returned as it is, without an error.
    async getPurifierInfo() {
      let { reply, info } = await readPurifier();
      if (!reply) accLog(ext, PURIFIER, 'no response (offline/unbound), skip retry');
      for (const [index, delay] of purifierInfoRetryDelays.entries()) {
        // Also ends the retries when the purifier falls silent in between.
        if (!reply || isVersionReady(info)) break;
        accLog(ext, PURIFIER, `version not ready, retry ${index + 1}/${purifierInfoRetryDelays.length}`);
        await clock.sleep(delay);
        // The outer parentheses are needed: a statement that begins with a brace would be read as
        // a block.
        ({ reply, info } = await readPurifier());
      }
      // Comes from the stored record, not from the reply. Without a record it is 2.
      const { defaultPurifierGear = 2 } = purifierOf(ext) ?? {};
      const purifier = { ...info, defaultPurifierGear };
      accLog(ext, PURIFIER, 'info =>', purifier);
      return purifier;
    },

    setPurifierGear: (gear) => channel.writeAccessoryCommand(`M9039 ${gear}`, purifierRoute),

    async smokingAccFan(seconds) {
      const data = { alias: 'config', type: 'user', kv: { purifierTimeout: seconds } };
      await sendSettings(ext, { key: 'setPurifierTimeout', data });
      // Runs only after the setting was sent. If sending fails, the error goes to the caller and
      // the known timeout stays as it was.
      ext.updateDeviceInfo({ purifierTimeout: seconds });
    },
  };
}
