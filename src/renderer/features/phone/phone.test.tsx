import { screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it } from 'vitest';
import { t } from '#renderer/platform/locale/t.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { DeviceView } from '#shared/device-sync/gateway-frames.ts';
import type { PhoneAddressState, PhonePairing } from '#shared/phone/access.ts';
import { formatDeviceLastSeen } from './device-last-seen.ts';
import PhonePage from './phone-page.tsx';

const device = (fields: Partial<DeviceView>): DeviceView => ({
  deviceId: 'desk',
  deviceName: 'Desk',
  platform: 'linux',
  kind: 'computer',
  presence: 'online',
  lastOnlineAt: 0,
  lastOfflineAt: 0,
  connectable: true,
  ...fields,
});

it('connects a phone after a question, and a code that nobody sees any more stops working', async () => {
  const user = userEvent.setup();
  const access = {
    isOpen: false,
    address: null as string | null,
    localAddress: null as string | null,
  };
  const status = {
    enabled: false,
    running: false,
    gatewayConnected: false,
    managedByPolicy: false,
  };
  const devices = [device({})];
  let pairing: PhonePairing | undefined;
  const calls: unknown[] = [];
  let state: PhoneAddressState = 'elsewhere';
  await renderScreen(<PhonePage />, {
    'phone.getAccess': () => ({
      ...status,
      access: { ...access, devices: [...devices] },
      ownDeviceId: 'desk',
    }),
    'phone.setEnabled'(isOn) {
      status.enabled = isOn;
      Object.assign(access, { isOpen: isOn, localAddress: isOn ? 'http://127.0.0.1:4100' : null });
    },
    'phone.setAddress'(address) {
      access.address = address;
      return { ...access, devices };
    },
    'phone.checkAddress': () => state,
    'phone.startPairing': () =>
      (pairing = { id: `pairing-${calls.length}`, link: 'https://a.example/#x', state: 'waiting' }),
    'phone.getPairing': () => ({ ...pairing! }),
    'phone.decidePairing'({ isAllowed }) {
      calls.push(isAllowed);
      devices.push(device({ deviceId: 'p', deviceName: 'iPhone', kind: 'phone' }));
      return {};
    },
    'phone.cancelPairing'({ id }) {
      calls.push(id);
      return {};
    },
    'phone.removeDevice'({ deviceId }) {
      devices.splice(1);
      calls.push(deviceId);
      return {};
    },
  });
  await user.click(await screen.findByRole('switch', { name: 'Remote access' }));
  const field = await screen.findByRole('textbox', { name: 'Address for your phone' });
  expect(screen.queryByRole('button', { name: 'Connect a phone' })).toBeNull();
  await user.type(field, 'http://a.example{Enter}');
  await screen.findByText(/^Enter an https address/);
  await user.clear(field);
  await user.type(field, 'a.example{Enter}');
  await screen.findByText(/^Something else answers.* lead to http:\/\/127\.0\.0\.1:4100\.$/);
  state = 'here';
  await user.click(screen.getByRole('button', { name: 'Check again' }));
  await screen.findByText('This address leads here.');

  await user.click(await screen.findByRole('button', { name: 'Connect a phone' }));
  await screen.findByRole('img', { name: 'QR code for your phone' });
  await user.click(screen.getByRole('button', { name: 'Close' }));
  await waitFor(() => expect(calls).toEqual(['pairing-0']));

  await user.click(await screen.findByRole('button', { name: 'Connect a phone' }));
  await screen.findByRole('img', { name: 'QR code for your phone' });
  pairing = { ...pairing!, state: 'asking', phoneName: 'iPhone', digits: '0421' };
  await screen.findByText(/^iPhone has scanned the code.*shows 0421\./, {}, { timeout: 5000 });
  await user.click(screen.getByRole('button', { name: 'Allow' }));
  await waitFor(() => expect(calls).toEqual(['pairing-0', true]));

  await user.click(await screen.findByRole('button', { name: 'Remove “iPhone”' }));
  await user.click(await screen.findByRole('button', { name: 'Remove' }));
  await waitFor(() => expect(screen.queryByText('iPhone')).toBeNull());
  expect(calls.at(-1)).toBe('p');
  expect(screen.queryByRole('button', { name: 'Remove “Desk”' })).toBeNull();
});

it.each([
  [0.9, 'Just now'],
  [59, '59 minutes ago'],
  [60, '1 hour ago'],
  [47 * 60, '1 day ago'],
])('a device seen %d minutes ago was seen %j', (minutes, text) => {
  expect(formatDeviceLastSeen(Date.now() - minutes * 60_000, t)).toBe(text);
});
