import { randomUUID } from 'node:crypto';
import { EventEmitter } from '@/common/events';
import { CloudDevices } from './devices';
import { PackageCatalogue } from './packages';

export interface CloudUser {
  email: string;
  password: string;
  uuid: string;
  storeId: string;
  accountType: 'store' | 'admin';
  wrongPasswords: number;
  /** The user's password for the MQTT broker. */
  mqttPassword: string;
}

function user(email: string, accountType: CloudUser['accountType'], number: number): CloudUser {
  return {
    email,
    accountType,
    password: 'orvel123',
    uuid: `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`,
    storeId: accountType === 'store' ? String(1000 + number) : '',
    wrongPasswords: 0,
    mqttPassword: randomUUID(),
  };
}

/** Files that another phone adds to a report. */
export interface ScanUpload {
  status: 'waiting' | 'pending' | 'done';
  medias: string[];
}

/** The token of a phone on which nobody has signed in. */
const PHONE_TOKEN = 'desktop-user-token';

/** From this many wrong passwords on, the account wants a captcha. */
const PATIENCE = 3;

/** Everything that the simulated cloud remembers; it is gone when the process ends. */
export class CloudState extends EventEmitter<{ switched: [] }> {
  readonly users = [user('demo@orvel.test', 'store', 1), user('admin@orvel.test', 'admin', 2)];
  readonly tokens = new Map([[PHONE_TOKEN, this.users[0]!]]);
  readonly tickets = new Set<string>();
  readonly devices = new CloudDevices();
  readonly packages = new PackageCatalogue();
  /** Uploaded files by their place in the object store. */
  readonly objects = new Map<string, Uint8Array>();
  /** How far the object store's clock is ahead of the phone's, in milliseconds. */
  storeClockAhead = 0;
  /** The parts of objects that are still coming, by upload and part. */
  readonly objectParts = new Map<string, Map<string, Uint8Array>>();
  /** The camera corrections of lasers, by serial number. */
  readonly cameraCorrections = new Map<string, { calibrationFile: string; fileHash: string }>();
  readonly scanUploads = new Map<string, ScanUpload>();
  /** The reports that were sent to support. */
  readonly reports: Record<string, unknown>[] = [];
  /** What a person or a test turns on the control page. */
  readonly switches = {
    /** Every sign-in wants a captcha. */
    captchaRequired: false,
    /** The captcha providers take the user for a human. */
    captchaPasses: true,
    /** Every login counts as expired. */
    loginsExpired: false,
    /** The MQTT broker drops everybody and lets nobody in. */
    brokerDown: false,
  };

  setSwitches(changes: Partial<CloudState['switches']>): void {
    Object.assign(this.switches, changes);
    this.emit('switched');
  }

  userByToken(token: string): CloudUser | undefined {
    return this.switches.loginsExpired ? undefined : this.tokens.get(token);
  }

  signIn(known: CloudUser): string {
    const token = randomUUID();
    this.tokens.set(token, known);
    known.wrongPasswords = 0;
    return token;
  }

  needsCaptcha(known: CloudUser): boolean {
    return this.switches.captchaRequired || known.wrongPasswords >= PATIENCE;
  }

  newTicket(): string {
    const ticket = randomUUID();
    this.tickets.add(ticket);
    return ticket;
  }
}
