/*
 * Runs a whole diagnosis against stubbed phone services and looks only at the first result, that
 * of the Wi-Fi check.
 */
import { expect, it, vi } from 'vitest';
import { QoApi } from '@/main/services/facade';
import { onlineDeviceManager } from '../../app';
import { NetworkDiagnosisViewModel } from './network-diagnosis-view-model';

// Both cases get an empty name. With the precise location it matches neither 'Workshop' nor the
// unknown name, so the check fails; without it the name is never compared and the check passes.
it.each([
  { isPrecise: true, status: 'fail' },
  { isPrecise: false, status: 'success' },
])(
  'a phone that names no Wi-Fi is on another one only if it may name it: $isPrecise',
  async ({ isPrecise, status }) => {
    // Without isBind or wifi the check would pass before asking the phone.
    const laser = { isBind: true, wifi: 'Workshop', ip: '10.0.0.1' } as never;
    vi.spyOn(onlineDeviceManager, 'getConnectFailDevice').mockReturnValue(laser);
    vi.spyOn(QoApi.permission, 'isGrantedLocationPermission').mockResolvedValue(true);
    vi.spyOn(QoApi.permission, 'isAccuracyLocationOpen').mockResolvedValue(isPrecise);
    vi.spyOn(QoApi.wifi, 'getWifiName').mockResolvedValue('');
    vi.spyOn(QoApi.app, 'isVpnOpen').mockResolvedValue(false);
    vi.spyOn(QoApi.ping, 'pingOnceCheck').mockResolvedValue(true);
    const model = new NetworkDiagnosisViewModel();
    await model.startDiagnosis();
    expect(model.uiState.checkList[0]).toMatchObject({ type: 'wifi', status });
    model.onDestroy();
  },
);
