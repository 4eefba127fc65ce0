/*
 * Describes three native stores as tables of calls, from which nativeClient makes the client
 * classes. An entry gives the types of a call and, where needed, its time limit in milliseconds
 * and a function that shapes the arguments before they are sent.
 */
import { call, nativeClient } from '../native-client';

type One = (value: unknown) => unknown;

/** The phone's protected storage, for secrets. */
export const SecureStorageClient = nativeClient(
  'xsecureStorage',
  {
    getItem: call<(key: string) => string | null>(10_000),
    setItem: call<(key: string, value: string) => unknown>(10_000),
    removeItem: call<(key: string) => unknown>(10_000),
  },
  { events: 'ignore' },
);

/** Usage events that wait to be reported. */
export const SensorDatabaseClient = nativeClient('vyxDatabase', {
  getAllSensorEventInfo: call(5000, { params: () => ({}) }),
  insertSensorEventInfo: call<(info: unknown) => unknown>(5000, { params: (info) => ({ info }) }),
  deleteAllSensorEventInfo: call(5000, { params: () => ({}) }),
});

/**
 * No entry here names a time limit or a params function, so both are left to the defaults of
 * `call`.
 */
export const CustomMaterialClient = nativeClient(
  'custom-material',
  {
    takePicture: call(),
    cropImage: call<One>(),
    getAllOfficeMaterialIdAndUpdateAt: call<One>(),
    getMaterialByMaterialId: call<(id: unknown) => unknown>(),
    addMaterial: call<(material: unknown) => unknown>(),
    updateMaterial: call<(material: unknown) => unknown>(),
    deleteMaterial: call<One>(),
    deleteAllMaterial: call<One>(),
    updateUseTime: call<One>(),
    getMaterialByProductId: call<(a: unknown, b: unknown) => unknown>(),
  },
  { events: 'ignore' },
);
