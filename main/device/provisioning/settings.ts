/**
 * Agreed with the firmware of the machines: it stands in for the Bluetooth name of a machine without one.
 * `VITE_BLE_DEFAULT_KEY` replaces it, as 32 characters.
 */
export const bleDefaultKey: string =
  import.meta.env.VITE_BLE_DEFAULT_KEY || 'Zk4vQ9tLw2XnB7mHs5RcY8dJf3GpT6aU';
