export interface ScanUploadAnswer {
  code: number;
  data?: { uuid?: string; status?: string; medias?: string[] };
}

export interface ScanUploadOptions {
  /** How many files the other phone may send. */
  limitCount: number;
  query(uuid: string | undefined): Promise<ScanUploadAnswer>;
  /** The address of the page that the other phone opens. */
  addressOf(uuid: string, limitCount: number): string;
  onAddress(address: string): void;
  /** The other phone is uploading. */
  onPending(): void;
  onDone(medias: string[]): void;
  /** The cloud has not answered several times in a row. The polling continues. */
  onSilence(): void;
}

const POLL_INTERVAL = 1000;
const SILENCE = 3;

/** Asks every second which files another phone has uploaded, until it is done. Returns a function that stops this. */
export function followScanUpload(options: ScanUploadOptions): () => void {
  let uuid: string | undefined;
  let isStopped = false;
  let failures = 0;
  let timer: ReturnType<typeof setTimeout>;

  async function poll(): Promise<void> {
    const answer = await options.query(uuid).catch(() => undefined);
    if (isStopped) return;
    if (answer?.code === 0 && answer.data) {
      failures = 0;
      take(answer.data);
    } else if (++failures === SILENCE) options.onSilence();
    // Never two requests at once: they could create two uploads, or deliver the files twice.
    if (!isStopped) timer = setTimeout(poll, POLL_INTERVAL);
  }

  function take({ uuid: given, status, medias }: NonNullable<ScanUploadAnswer['data']>): void {
    if (given && given !== uuid) {
      uuid = given;
      options.onAddress(options.addressOf(uuid, options.limitCount));
    }
    if (status === 'pending') options.onPending();
    if (status !== 'done') return;
    stop();
    options.onDone(medias ?? []);
  }

  function stop(): void {
    isStopped = true;
    clearTimeout(timer);
  }

  timer = setTimeout(poll, POLL_INTERVAL);
  return stop;
}
