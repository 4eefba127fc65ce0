/*
 * Carries machine messages to apps that listen by MQTT over WebSocket. A server passes its upgrade
 * requests to handleUpgrade; the client then signs in with its user's uuid and MQTT password, and
 * may subscribe below its own uuid only. Messages come from the device events of the cloud state
 * and go out under the uuid and device they name.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { Aedes } from 'aedes';
import { createWebSocketStream, WebSocketServer } from 'ws';
import type { CloudState } from './state';

export const BROKER_PATH = '/mqtt';
export const TOPIC_PREFIX = 'orvel';

export interface Broker {
  handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  close(): Promise<void>;
}

/** The MQTT broker that passes the machines' reports on to their owners' apps. */
export async function startBroker(cloud: CloudState): Promise<Broker> {
  const broker = await Aedes.createBroker({
    authenticate(client, username, password, done) {
      const user = cloud.users.find(({ uuid }) => uuid === username);
      const isKnown = user !== undefined && password?.toString() === user.mqttPassword;
      if (isKnown) owners.set(client, user.uuid);
      done(null, isKnown);
    },
    // Answering null refuses the subscription. The slash after the uuid matters: without it, user
    // u1 could also listen to u12. A wildcard in place of the uuid fails the prefix too.
    authorizeSubscribe(client, subscription, done) {
      const isOwn = subscription.topic.startsWith(`${TOPIC_PREFIX}/user/down/${owners.get(client)}/`);
      done(null, isOwn ? subscription : null);
    },
    authorizePublish: (_client, _packet, done) => done(new Error('users only listen')),
  });
  const owners = new WeakMap<object, string>();
  const sockets = new WebSocketServer({ noServer: true });

  cloud.devices.on('message', ({ uuid }, deviceId, message) => {
    broker.publish(
      {
        cmd: 'publish',
        topic: `${TOPIC_PREFIX}/user/down/${uuid}/${deviceId}`,
        payload: JSON.stringify(message),
        qos: 0,
        dup: false,
        retain: false,
      },
      () => {},
    );
  });

  const dropAll = () => {
    for (const socket of sockets.clients) socket.terminate();
  };
  cloud.on('switched', () => {
    if (cloud.switches.brokerDown) dropAll();
  });

  return {
    handleUpgrade(request, socket, head) {
      sockets.handleUpgrade(request, socket, head, (link) => {
        const stream = createWebSocketStream(link);
        // A stream error without a listener would be thrown and end the process; here it ends just
        // this link.
        stream.on('error', () => link.terminate());
        broker.handle(stream, request);
      });
    },
    async close() {
      dropAll();
      await new Promise<void>((resolve) => broker.close(resolve));
    },
  };
}
