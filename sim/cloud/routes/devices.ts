/*
 * Lets a signed-in user list, bind, unbind and query machines, and hands out what the app needs to
 * connect to the broker. Each route finds the user by token first and then works on
 * `cloud.devices`, where `find` hides machines of other accounts. Requests to a machine are
 * awaited here, and their replies go out twice, over HTTP and as a message.
 */
import { BROKER_PATH, TOPIC_PREFIX } from '../broker';
import { type CloudCall, type CloudRoutes, Refusal, signedInUser, under } from '../route';
import { signKey } from '../sign-key';

/**
 * One matching parameter is enough. An absent one is null and so equals no string.
 */
function permanentTokens(call: CloudCall) {
  const { query } = call;
  return call.cloud.devices
    .tokensOf(signedInUser(call))
    .filter(({ deviceId, sn }) => deviceId === query.get('deviceId') || sn === query.get('sn'));
}

/**
 * Passes a request on to the machine. Its reply is the data of the cloud's answer, and also comes over MQTT as a message.
 */
async function deviceRequest(call: CloudCall) {
  const { cloud, body } = call;
  const found = cloud.devices.find(signedInUser(call), String(body.deviceID));
  if (!found?.isOnline) throw new Refusal(30_001, 'device offline');
  const reply = {
    type: 'response',
    transactionId: body.transactionId,
    ...(await found.device.request(body)),
  };
  // `forward` checks again whether the machine is online. If it went offline while it was
  // answering, the message is dropped but the HTTP reply still goes out.
  cloud.devices.forward(found.device.id, reply);
  return reply;
}

/** The cloud's own copy of what a machine has reported last. */
function allDeviceInfo(call: CloudCall) {
  // Unlike `deviceRequest`, this also answers for a machine that is offline, as it never calls
  // `request`.
  const { cloud, body } = call;
  const found = cloud.devices.find(signedInUser(call), String(body.deviceID));
  if (!found) throw new Refusal(30_002, 'no such device');
  const { attribute } = found.device.describe();
  return { type: 'response', transactionId: body.transactionId, code: 0, data: { attribute } };
}

/** The device cloud, which the app calls at two addresses. */
export const deviceRoutes: CloudRoutes = under(['orvel', 'device'], {
  'GET kelto-api/v1/device/user/connect-sign': (call) => signKey(signedInUser(call).uuid),
  'GET kelto-api/v1/device/user/bind-devices': (call) => ({
    list: call.cloud.devices.listOf(signedInUser(call)),
  }),
  'POST kelto-api/v1/device/user/user-bind-code': (call) => ({
    bindCode: call.cloud.devices.createBindCode(signedInUser(call)),
  }),
  'POST kelto-api/v1/device/user/unbind-device': (call) => {
    const id = String(call.body.deviceId);
    // `unbind` does not look at the owner, so this check keeps users from removing machines of
    // others. The reply has code 0 either way.
    if (call.cloud.devices.find(signedInUser(call), id)) call.cloud.devices.unbind(id);
  },
  'GET kelto-api/v1/device/user/permanent-token': permanentTokens,
  'POST kelto-api/v1/device/user/permanent-token': (call) => {
    const { deviceId, sn, permanentToken } = call.body;
    call.cloud.devices.keepToken(signedInUser(call), { deviceId: String(deviceId), sn, permanentToken });
  },
  'GET kelto-api/v1/device/user/mqtt-config': (call) => {
    const { uuid, mqttPassword } = signedInUser(call);
    const url = `${call.origin.replace('http', 'ws')}${BROKER_PATH}`;
    return { url, user: uuid, password: mqttPassword, topicPrefix: TOPIC_PREFIX };
  },
  'POST kelto-api/v1/device/user/device-request': deviceRequest,
  'POST kelto-api/v1/device/user/all-device-info': allDeviceInfo,
});
