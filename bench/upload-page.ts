/*
 * Sets up two ways of sending one file from the page: straight through a WebSocket, and through
 * the app's LAN connector. Both connections are opened beforehand, so a run measures the transfer
 * alone. The baseline sends a window whenever the server reports how much has arrived.
 */
import { createLanConnector } from '@/main/device/channel/lan-connector';
import type { Contest } from './measure';

/**
 * Handed from Node into the page, so it may hold only plain values that can be serialised.
 */
export interface UploadRoads {
  machineAddress: string;
  userKey: string;
  bareUrl: string;
  /**
   * A whole multiple of 1,000,000, as the file is put together from pieces of that length.
   */
  fileSize: number;
  windowSize: number;
}

const PACKET_SIZE = 64 * 1024;
/**
 * Values wrap at 256, so byte 300 is 2101 modulo 256, which is 53. The shifted part keeps the
 * pattern from repeating every 256 bytes.
 */
const PIECE = new Uint8Array(1_000_000).map((_, at) => at * 7 + (at >> 8));

/** Runs in the page: one file, over a bare socket and as the app sends it to a machine. */
export async function prepareUploads(roads: UploadRoads): Promise<Contest> {
  const { machineAddress, userKey, bareUrl, fileSize, windowSize } = roads;
  const file = new Blob(Array<Uint8Array<ArrayBuffer>>(fileSize / PIECE.length).fill(PIECE));

  const bare = new WebSocket(bareUrl);
  await new Promise((resolve) => bare.addEventListener('open', resolve));
  const sendWindow = async (start: number) => {
    const bytes = await file.slice(start, start + windowSize).arrayBuffer();
    // A full window of 1 MiB makes 16 packets. Slices stop at the end of the file, so the last
    // window may be shorter.
    for (let at = 0; at < bytes.byteLength; at += PACKET_SIZE) bare.send(bytes.slice(at, at + PACKET_SIZE));
  };

  const auth: Parameters<typeof createLanConnector>[2]['auth'] = {
    async authenticate({ request, setSessionToken }) {
      const data = { userID: 'user', userKey, token: '' };
      const { sessionToken } = await request<{ sessionToken: string }>({ url: '/user/parity', data });
      setSessionToken(sessionToken);
    },
  };
  const http = { send: () => Promise.reject(new Error('no HTTP here')) };
  const connector = createLanConnector(machineAddress, { useNewProtocol: true, aoa: true }, { http, auth });
  await connector.connect();

  return {
    baseline: () =>
      new Promise<void>((resolve) => {
        bare.onmessage = ({ data: received }) => {
          // The server answers "start" with 0, which asks for the first window. Setting
          // `onmessage` replaces the handler of the previous run.
          if (Number(received) === fileSize) resolve();
          else void sendWindow(Number(received));
        };
        bare.send('start');
      }),
    subject: () =>
      connector.request({ upload: true, params: { filetype: 1, filename: 'job' } }, { data: file }),
  };
}
