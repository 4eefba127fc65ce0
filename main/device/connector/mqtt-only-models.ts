/** Models that are reached through the cloud only. */
export const onlyMqttDeviceCodes: readonly string[] = ['EW550'];
