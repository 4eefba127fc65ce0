import { EventEmitter } from '@/common/events';
import type { ExtDefinition, ProcessingArea, WorkArea } from '../../contract/definition';
import type { ApiEntry } from '../../contract/device-api';
import type { DeviceException } from '../../contract/device-exception';
import type { ExtEventArgs } from '../../contract/ext-events';
import { ConnectionType } from '../../contract/platform';

/** The base class of every extension: an event emitter that reads its model's definition. */
export class ExtEmitterBase extends EventEmitter<ExtEventArgs> {
  /** The device speaks the new LAN protocol; set by the host before it asks for the API table. */
  useNewProtocol = false;
  private knownExceptionKeys?: string[];

  constructor(public config: ExtDefinition) {
    super();
  }

  get id(): string {
    return this.config.id;
  }

  get hooks(): object | undefined {
    return this.config.gcodeHooks;
  }

  get contentId(): ExtDefinition['firmwareContentId'] {
    return this.config.firmwareContentId;
  }

  get useSocket(): boolean {
    return Boolean(this.config.canUseSocket);
  }

  get deviceExceptions(): ExtDefinition['deviceExceptions'] {
    return this.config.deviceExceptions;
  }

  /** Computed once. */
  get exceptionsKeys(): string[] {
    this.knownExceptionKeys ??= Object.values(this.deviceExceptions ?? {}).map(({ code }) => code);
    return this.knownExceptionKeys;
  }

  /** From a map the result is a copy, from a list it is the entry itself. */
  getExceptionsByKey(code: string): DeviceException | undefined {
    const known = this.deviceExceptions;
    if (Array.isArray(known)) return known.find((exception) => exception.code === code);
    return known && Object.hasOwn(known, code) ? { ...known[code]! } : undefined;
  }

  get processingArea(): ProcessingArea {
    return this.config.processingArea;
  }

  get baseProcessingArea(): WorkArea {
    return this.processingArea.base;
  }

  getProcessingAreaByKey(key: string): WorkArea {
    return this.processingArea.data.find((area) => area.key === key) ?? this.baseProcessingArea;
  }

  get networkProtocols(): ApiEntry[] | undefined {
    const { network, networkNew } = this.config.protocols;
    const isNew = this.useNewProtocol && typeof networkNew === 'function';
    return this.buildTable(isNew ? networkNew : network);
  }

  get serialProtocols(): ApiEntry[] | undefined {
    return this.buildTable(this.config.protocols.serial);
  }

  getProtocolConfig(type: ConnectionType): ApiEntry[] | undefined {
    if (type === 'SERIAL') return this.serialProtocols;
    return type in ConnectionType ? this.networkProtocols : undefined;
  }

  /** Built at every call, as tables depend on the state of the device. */
  private buildTable(table: ExtDefinition['protocols']['network']): ApiEntry[] | undefined {
    return typeof table === 'function' ? table(this as never) : table;
  }
}
