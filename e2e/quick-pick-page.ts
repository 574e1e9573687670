import type { Page } from 'playwright-core';
import { delay } from '#shared/async/abort.ts';
import type { TestDesktop } from '#platform/shell/test/desktop.ts';
import type { Device } from './device.ts';

/** Starts the application on a desktop, signs in and returns the page of the quick pick, which is still hidden. */
export async function startWithQuickPick(device: Device, desktop: TestDesktop): Promise<Page> {
  await device.startServices();
  const { DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = desktop.environment;
  const variables = { DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR, SHELL_MODE: 'window' };
  device.launch([], variables);
  await device.connect();
  await device.signIn();
  const quickPick = await findQuickPick(device);
  await quickPick.getByRole('combobox').waitFor({ state: 'attached' });
  return quickPick;
}

/** It opens a few seconds after the main window. */
async function findQuickPick(device: Device): Promise<Page> {
  for (;;) {
    const pages = device.page.context().pages();
    const page = pages.find((candidate) => candidate.url().includes('/quick-pick.html'));
    if (page) return page;
    await delay(100);
  }
}
