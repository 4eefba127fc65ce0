/*
 * Runs uploads and downloads end to end: a connector talks over local sockets to a fake machine in
 * the same process. A test steers the machine through its answers, its intercept hook and its
 * packet and window sizes, then compares the caller's result with what the machine heard. The
 * machine, the connector and the latest file socket live in module variables, so the setup resets
 * the machine and connects anew before each test, and the cleanup waits until its sockets are
 * gone. Time limits are tested on a faked clock, which also drives timers that the test sets on
 * the machine's side.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { FakeMachine, openNodeSocket } from '../channel/fake-machine';
import { createLanConnector } from '../channel/lan-connector';
import type { ProtocolConnector } from '../channel/protocol-connector';
import { DisconnectReason } from '../wire/disconnect';
import type { Bytes } from '../wire/frame';
import { parseFrame } from '../wire/frame';
import { buildDataPacket, buildWindowRequest, DATA, readOffset } from './packets';
import { FileTransferCode } from './transfer-codes';

const HOST = '127.0.0.1';
let machine: FakeMachine;
let connector: ProtocolConnector;
let fileStream: WebSocket;

const connect = async () => {
  const options = { useNewProtocol: true, aoa: true, aoaPort: machine.port };
  const auth = { authenticate: async () => {} };
  connector = createLanConnector(HOST, options, {
    http: { send: vi.fn() },
    auth,
    createSocket(url) {
      const socket = openNodeSocket(url);
      // Keeps the latest file stream, so tests can close or alter the socket beneath the
      // connector. A new stream replaces the former one here.
      if (url.includes('file_stream')) fileStream = socket;
      return socket;
    },
  });
  await connector.connect();
};

beforeAll(async () => {
  machine = await FakeMachine.start(HOST);
});
beforeEach(async () => {
  // Tests change these fields freely, so all are set back here. An intercept that returns true
  // swallows the packet, and one that returns false lets it through.
  Object.assign(machine, { answers: {}, intercept: () => false, uploaded: undefined, packetSize: 1000 });
  machine.windowSize = 4000;
  machine.requests.length = 0;
  await connect();
});
afterEach(async () => {
  // Real time comes back first, as the ping and the wait for closed sockets below shouldn't depend
  // on a clock that stands still.
  vi.useRealTimers();
  // If the machine has not confirmed an ending, it would be told again in the next test.
  await afterAnswer().catch(() => {});
  connector.disconnect(DisconnectReason.UserInitiated);
  await vi.waitFor(() => expect(machine.openSockets).toBe(0));
});
afterAll(() => machine.stop());

/**
 * The shift by index >> 8 makes neighbouring blocks of 256 bytes differ: index 0 gives 0, but
 * index 256 gives (1792 + 1) & 0xff = 1. A packet put in the wrong place is therefore noticed,
 * which a plain repeating pattern could hide.
 */
function someBytes(length: number): Uint8Array<ArrayBuffer> {
  return Uint8Array.from({ length }, (_, index) => (index * 7 + (index >> 8)) & 0xff);
}

const upload = (data: unknown, more = {}) =>
  connector.request({ upload: true, params: { filetype: 1, filename: 'job' } }, { data, ...more });
/**
 * The params are spelled fileType and fileName here, while the upload uses lower case. The
 * transfer accepts both and sends the lower-case names to the machine.
 */
const download = (more = {}) =>
  connector.request<Blob>({
    download: true,
    params: { fileType: 5, fileName: 'log' },
    responseType: 'blob',
    ...more,
  });
/**
 * Holds only endings that the app reported. An ending that the machine sends itself doesn't show
 * up here. As machineHears compares whole arrays, one ending too many fails a test just like a
 * missing one.
 */
const finishes = () =>
  machine.requests.filter(({ url }) => url?.endsWith('/filetransfer/finish')).map(({ data }) => data);
/** When this is answered, all earlier messages of the machine have been handled. */
const afterAnswer = () => connector.request({ url: '/user/ping' });
/** The caller may have the result before the machine is told of the ending. */
const machineHears = (...expected: object[]) => vi.waitFor(() => expect(finishes()).toMatchObject(expected));

// With packets of 1000 and a windowSize of 4000, the sizes cover an empty file, a single short
// packet, an exact multiple, and a rest of 500 bytes (10,500).
test.each([0, 1, 999, 4000, 10_500, 3_000_000])('%i bytes go to the machine and come back', async (size) => {
  const file = someBytes(size);
  // Larger packets keep the big file quick: 3,000,000 bytes make 50 packets instead of 3000.
  if (size > 100_000) Object.assign(machine, { packetSize: 60_000, windowSize: 600_000 });
  const progress = vi.fn();
  await upload(new Blob([file]), { onUploadProgress: progress });
  expect(Buffer.from(machine.uploaded!).equals(file)).toBe(true);
  // An empty file sends no packet, so progress is never reported for it, which also avoids
  // dividing 0 by 0.
  if (size) expect(progress.mock.lastCall![0]).toMatchObject({ loaded: size, total: size, progress: 1 });

  machine.file = file;
  const back = await download();
  expect(Buffer.from(await back.arrayBuffer()).equals(file)).toBe(true);
  await machineHears({ code: 0, message: 'success' });
  expect(machine.requests.find(({ url }) => url === '/v1/filetransfer/download')?.data).toMatchObject({
    filetype: 5,
    filename: 'log',
    digesttype: 1,
  });
});

test.each([
  ['{"a":1}', { a: 1 }],
  ['plain', 'plain'],
])('a download that is asked for as JSON gives the content of %s', async (text, expected) => {
  machine.file = new TextEncoder().encode(text);
  await expect(download({ responseType: 'json' })).resolves.toEqual(expected);
});

test('a file also goes to a machine that names no sensible size of packets', async () => {
  // openChannel takes a reply's packet size only from 1 upwards. Here it keeps its default of 64
  // KiB, so the 999 bytes fit into one packet.
  machine.packetSize = -1;
  const file = someBytes(999);
  await upload(new Blob([file]));
  expect(Buffer.from(machine.uploaded!).equals(file)).toBe(true);
});

test('a damaged download fails, although the machine heard of a success', async () => {
  machine.file = someBytes(10);
  // The size is right and only the digest differs, so the failure must come from comparing the
  // content.
  machine.answers['/v1/filetransfer/download'] = ({ data }) => {
    const { channel } = data as { channel: number };
    return { code: 0, data: { channel, filesize: 10, digestdata: 'other' } };
  };
  await expect(download()).rejects.toMatchObject({ code: FileTransferCode.VerificationFailed });
  await machineHears({ code: FileTransferCode.Success });
});

test('an occupied channel is changed for another one, but not endlessly', async () => {
  machine.file = someBytes(10);
  const refuse = () => ({ code: FileTransferCode.ChannelOccupied });
  const channels = () =>
    machine.requests.flatMap(({ url, data }) =>
      url === '/v1/filetransfer/download' ? (data as { channel: number }).channel : [],
    );
  // This answer removes itself, so the first attempt is refused and the second gets the machine's
  // normal reply.
  machine.answers['/v1/filetransfer/download'] = () => {
    delete machine.answers['/v1/filetransfer/download'];
    return refuse();
  };
  expect((await download()).size).toBe(10);
  expect(channels()).toHaveLength(2);
  machine.answers['/v1/filetransfer/download'] = refuse;
  await expect(download()).rejects.toMatchObject({ code: FileTransferCode.AppInternalError });
  // openChannel gives up after 5 attempts, so the second download adds 5 requests to the 2 before:
  // 7 in all.
  expect(channels().length).toBeLessThan(10);
  expect(channels().map((channel) => connector.fileManager!.getFileTransfer(channel))).not.toContain(
    expect.anything(),
  );
});

test('a lost packet is asked for again; without an answer the download ends and frees the stream', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  machine.file = someBytes(3000);
  const offsets: number[] = [];
  // Counts the requests for data and lets only the second through. Packets of a single byte pass
  // untouched and aren't counted.
  machine.intercept = (packet: Bytes) => {
    if (packet.length > 1) offsets.push(readOffset(packet));
    return packet.length > 1 && offsets.length !== 2;
  };
  const healed = download();
  await vi.waitFor(() => expect(offsets).toEqual([0]));
  vi.advanceTimersByTime(5000);
  expect((await healed).size).toBe(3000);

  const lost = expect(download()).rejects.toMatchObject({ code: FileTransferCode.ReceiveDataTimeout });
  // The first download made requests 1 and 2, so this one makes 3, 4 and 5. Each must have been
  // seen before the clock moves, or its wait of 5000 ms might not have begun. After the third the
  // download gives up.
  for (const count of [3, 4, 5]) {
    await vi.waitFor(() => expect(offsets).toHaveLength(count));
    vi.advanceTimersByTime(5000);
  }
  await lost;
  expect(connector.fileManager!.fileWsManager.isConnected).toBe(false);
  vi.useRealTimers();
  await machineHears({ code: FileTransferCode.Success }, { code: FileTransferCode.ReceiveDataTimeout });
});

test('a running upload does not fail when a download that waited behind it times out', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  machine.file = someBytes(3000);
  const held: Bytes[] = [];
  // push returns the new length, which is above 0, so every longer packet is both kept and
  // swallowed.
  machine.intercept = (packet) => packet.length > 1 && held.push(packet) > 0;
  const job = someBytes(1000);
  const sent = upload(new Blob([job]));
  await vi.waitFor(() => expect(held).toHaveLength(1));
  const late = expect(download()).rejects.toMatchObject({ code: FileTransferCode.ReceiveDataTimeout });
  // The upload's single data packet is held[0], so the download's three requests bring the count
  // to 2, 3 and 4.
  for (const count of [2, 3, 4]) {
    await vi.waitFor(() => expect(held).toHaveLength(count));
    vi.advanceTimersByTime(5000);
  }
  await late;
  machine.intercept = () => false;
  // The second byte of a packet is its channel. The machine asks for the whole file again, which
  // only works if the stream outlived the download's timeout.
  machine.sendStream(buildWindowRequest(held[0]![1]!, 0, 1000));
  await sent;
  expect(Buffer.from(machine.uploaded!).equals(job)).toBe(true);
});

test('repeated data keeps a slow download alive', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  machine.file = someBytes(2000);
  const requests: Bytes[] = [];
  machine.intercept = (packet) => packet.length > 1 && requests.push(packet) > 0;
  const whole = download();
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  const channel = requests[0]![1]!;
  const transfer = connector.fileManager!.getFileTransfer(channel)!;
  // The first copy comes at 4 s and the new part at 24 s. These 20 s exceed the 15 s after which
  // an unanswered download gives up, so the repeats must count as signs of life without being
  // added to the size twice.
  for (const offset of [0, 0, 0, 0, 0, 1000]) {
    vi.advanceTimersByTime(4000);
    const data = machine.file.subarray(offset, offset + 1000);
    transfer.receiveData(parseFrame(buildDataPacket(channel, offset, data)));
  }
  expect((await whole).size).toBe(2000);
});

test('the user cancels an upload: nothing more is sent and the machine is told', async () => {
  const canceler = new AbortController();
  // Aborting inside the first report ends the transfer at once. The send loop sees this before its
  // next packet, so there is no second report.
  const onUploadProgress = vi.fn(() => canceler.abort());
  const data = new Blob([someBytes(50_000)]);
  await expect(upload(data, { signal: canceler.signal, onUploadProgress })).rejects.toMatchObject({
    code: FileTransferCode.Canceled,
  });
  await machineHears({ code: FileTransferCode.Canceled });
  expect(onUploadProgress).toHaveBeenCalledTimes(1);
});

test('the rest of a cancelled upload in a slow network does not end the connection', async () => {
  // The connection from the setup runs on real intervals. It is replaced after faking them, so
  // that the new one's timers follow the fake clock.
  connector.disconnect(DisconnectReason.UserInitiated);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  await connect();
  const canceler = new AbortController();
  const how = { signal: canceler.signal, onUploadProgress: () => canceler.abort() };
  await expect(upload(new Blob([someBytes(5000)]), how)).rejects.toBeDefined();
  // Returning null withholds the machine's own answer. The reply is sent by hand 7000 ms later,
  // while the loop below passes 24 s in steps of 3000 and other requests are still answered.
  machine.answers['/user/ping'] = ({ reqId }) => {
    setTimeout(() => machine.tell({ type: 'response', transactionId: reqId, code: 0 }), 7000);
    return null;
  };
  for (let count = 0; count < 8; count++) {
    vi.advanceTimersByTime(3000);
    await connector.request({ url: '/any' });
  }
  // The cleanup sends a ping too, which must be answered at once again.
  machine.answers = {};
  expect(connector.isConnected).toBe(true);
});

test('a machine that does not answer an upload is told that it has ended', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  machine.answers['/v1/filetransfer/upload'] = () => null;
  const failed = expect(upload(new Blob([someBytes(10)]))).rejects.toMatchObject({
    code: FileTransferCode.AppInternalError,
  });
  await vi.waitFor(() => expect(machine.requests.at(-1)?.url).toBe('/v1/filetransfer/upload'));
  const { channel } = machine.requests.at(-1)!.data as { channel: number };
  // The request for the channel runs out of time. As the machine may have opened the channel
  // nonetheless, openChannel leaves it registered, and that makes the ending get reported.
  vi.advanceTimersByTime(10_000);
  await failed;
  vi.useRealTimers();
  await machineHears({ channel, code: FileTransferCode.AppInternalError });
});

test('the machine may end a transfer and may ask for more than the file has', async () => {
  let packets = 0;
  machine.intercept = (packet) => {
    // The file of 2500 bytes goes out as 1000, 1000 and 500, so the machine breaks off at the last
    // packet.
    if (packet[0] === DATA && ++packets === 3) {
      const finish = { channel: packet[1], code: 9, message: 'disk full' };
      machine.tell({ type: 'request', url: '/filetransfer/finish', data: finish });
    }
    return true;
  };
  machine.answers['/v1/filetransfer/upload'] = ({ data }) => {
    const { channel } = data as { channel: number };
    // Sent before the answer, and far beyond the end of the file.
    machine.sendStream(buildWindowRequest(channel, 0, 0xffffff));
    return { code: 0, data: { channel, packetsize: 1000 } };
  };
  const onUploadProgress = vi.fn();
  await expect(upload(new Blob([someBytes(2500)]), { onUploadProgress })).rejects.toMatchObject({ code: 9 });
  // The window is cut to the file's size, so the last report says 2500.
  expect(onUploadProgress.mock.calls.map(([{ loaded }]) => loaded)).toEqual([1000, 2000, 2500]);
  // The machine ended this transfer itself, so it isn't told again.
  expect(finishes()).toEqual([]);
});

test('a large file may take longer over a slow network than its time, unless it stands still', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await upload(new Blob([someBytes(10)]));
  await vi.waitFor(() => expect(connector.fileManager!.fileWsManager.isSupportPing).toBe(true));
  let pace = 1000;
  // Reads pace at each call, so the change below also applies to it. The limit is renewed just
  // before the report: ten steps of 1000 ms pass a limit of 3000, while one step of 3000 uses it
  // up.
  const onUploadProgress = () => void vi.advanceTimersByTime(pace);
  const file = new Blob([someBytes(10_000)]);
  await upload(file, { timeout: 3000, onUploadProgress });
  expect(machine.uploaded).toHaveLength(10_000);
  pace = 3000;
  await expect(upload(file, { timeout: 3000, onUploadProgress })).rejects.toMatchObject({
    code: FileTransferCode.Timeout,
  });
});

test('a photo also comes over a slow network', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  machine.file = someBytes(10_000);
  await download();
  await vi.waitFor(() => expect(connector.fileManager!.fileWsManager.isSupportPing).toBe(true));
  const onDownloadProgress = () => void vi.advanceTimersByTime(1000);
  expect((await download({ timeout: 3000, onDownloadProgress })).size).toBe(10_000);
});

test('an upload waits for the machine’s answer from the moment when all data has left', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Opens the channel but requests no window, so the upload is left waiting.
  machine.answers['/v1/filetransfer/upload'] = ({ data }) => ({ code: 0, data });
  const stream = connector.fileManager!.fileWsManager;
  const buffered = vi.spyOn(stream, 'bufferedAmount', 'get').mockReturnValue(1);
  const ended = vi.fn();
  const given = expect(upload(new Blob([someBytes(10)])).finally(ended)).rejects.toMatchObject({
    code: FileTransferCode.ReceiveDataTimeout,
  });
  await vi.waitFor(() => expect(machine.requests.at(-1)?.url).toBe('/v1/filetransfer/upload'));
  // Otherwise the time for the first pong would also run out.
  await vi.waitFor(() => expect(stream.isSupportPing).toBe(true));
  // Asked twice: the first answer may come together with the one to the upload, before that is handled.
  await afterAnswer();
  await afterAnswer();
  // The wait runs out every 10 s, but the count goes back to 0 as long as the socket holds data.
  vi.advanceTimersByTime(55_000);
  // From here the waits count: those ending at 60, 70 and 80 s make 3 of the 5 allowed, so at 85 s
  // the upload still runs.
  buffered.mockReturnValue(0);
  // The last data has only just left the page.
  vi.advanceTimersByTime(30_000);
  await afterAnswer();
  expect(ended).not.toHaveBeenCalled();
  // The waits ending at 90 and 100 s are the fourth and fifth, and the fifth ends the upload.
  vi.advanceTimersByTime(20_000);
  await given;
});

test('a stream whose pings wait behind a large file is only given up when nothing leaves any more', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  await upload(new Blob([someBytes(10)]));
  const stream = connector.fileManager!.fileWsManager;
  await vi.waitFor(() => expect(stream.isSupportPing).toBe(true));
  let waiting = 1000;
  // Nothing really leaves any more: frames only add to the amount waiting. Taking 10 bytes off per
  // step plays a very slow link, which has to keep the stream alive for 80 s.
  fileStream.send = (frame) => {
    waiting += (frame as Uint8Array).length;
  };
  Object.defineProperty(fileStream, 'bufferedAmount', { get: () => waiting });
  for (let step = 0; step < 20; step++) {
    vi.advanceTimersByTime(4000);
    waiting -= 10;
  }
  expect(stream.isConnected).toBe(true);
  vi.advanceTimersByTime(75_000);
  expect(stream.isConnected).toBe(false);
});

test('a transfer ends with its connection, also while the file stream is just closing', async () => {
  machine.intercept = () => true;
  const broken = expect(upload(new Blob([someBytes(5000)]))).rejects.toMatchObject({
    code: FileTransferCode.Disconnected,
  });
  await vi.waitFor(() => expect(machine.requests.at(-1)?.url).toBe('/v1/filetransfer/upload'));
  // The close has only begun when the connector disconnects, so the upload must end without
  // relying on a stream that is still open.
  fileStream.close();
  connector.disconnect(DisconnectReason.UserInitiated);
  await broken;
});

test('a file that is sent while the last file stream is still closing goes over a new one', async () => {
  await upload(new Blob([someBytes(10)]));
  fileStream.close();
  await upload(new Blob([someBytes(20)]));
  expect(machine.uploaded).toHaveLength(20);
});

test('an upload that broke off is finished at the next connect', async () => {
  machine.intercept = () => true;
  const broken = expect(upload(new Blob([someBytes(5000)]))).rejects.toMatchObject({
    code: FileTransferCode.Disconnected,
  });
  await vi.waitFor(() => expect(machine.requests.at(-1)?.url).toBe('/v1/filetransfer/upload'));
  machine.dropAll();
  await broken;
  // This makes a new connector, so the note about the unfinished channel has to outlive the one
  // that broke off.
  await connect();
  await machineHears({ code: 4, message: 'device disconnected', channel: expect.any(Number) });
});

test('no more than 255 transfers at a time', () => {
  const manager = connector.fileManager!;
  // generateChannel alone reserves nothing. Only registering a transfer makes the number count as
  // taken.
  for (let count = 0; count < 255; count++) manager.setFileTransfer(manager.generateChannel(), {} as never);
  expect(() => manager.generateChannel()).toThrow('channel is full');
});

test('offsets have 40 bits', () => {
  // 2 ** 32 is the first offset that 32 bits can't hold. It fills the five bytes after kind and
  // channel as 1, 0, 0, 0, 0, where 32-bit arithmetic would give 0.
  const packet = parseFrame(buildDataPacket(7, 2 ** 32, Uint8Array.of(9)));
  expect([...packet]).toEqual([0x81, 7, 1, 0, 0, 0, 0, 9]);
  expect(readOffset(packet)).toBe(2 ** 32);
});
