import { connect, type Socket } from 'node:net';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:tls';
import { chromium, devices, type Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { findBrowser } from '#platform/shell/browser/find.ts';
import { loadCertificates } from '#services/local-backend/core/certificates.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { thriftyBrowserOptions } from '#test/thrifty-browser.ts';
import { expectAccessible } from './accessibility.ts';
import type { Person } from './person.ts';

/** Leads an https address to a local one, as a user's reverse proxy does. */
export class Tunnel {
  /** Where the tunnel leads, such as "http://127.0.0.1:8080". */
  target = '';
  address = '';
  readonly #sockets = new Set<Socket>();

  async open(): Promise<this> {
    const { certificate: cert, key } = await loadCertificates(temporaryDirectory(), ['localhost']);
    const server = createServer({ cert, key }, (socket) => {
      const inner = connect(Number(new URL(this.target).port), '127.0.0.1');
      for (const [end, other] of [
        [socket, inner],
        [inner, socket],
      ] as const) {
        this.#sockets.add(end);
        end.on('error', () => other.destroy());
        end.on('close', () => {
          this.#sockets.delete(end);
          other.destroy();
        });
        end.pipe(other);
      }
    });
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    onTestFinished(() => {
      server.close();
      this.cut();
    });
    this.address = `https://localhost:${(server.address() as AddressInfo).port}`;
    return this;
  }

  /** Ends every connection without a farewell, as a phone in a tunnel does. */
  cut(): void {
    for (const socket of this.#sockets) socket.destroy();
  }
}

/** Opens a browser that behaves like a phone. */
export async function openPhone(colorScheme: 'light' | 'dark' = 'light'): Promise<Page> {
  const executablePath = findBrowser(process.env);
  const browser = await chromium.launch({ executablePath, args: thriftyBrowserOptions });
  onTestFinished(() => browser.close());
  const { defaultBrowserType: _, ...phone } = devices['Pixel 7']!;
  const context = await browser.newContext({ ...phone, colorScheme, ignoreHTTPSErrors: true });
  const page = await context.newPage();
  page.setDefaultTimeout(60_000);
  return page;
}

/** Connects a phone to the person's computer through the tunnel. */
export async function connectPhone(person: Person, tunnel: Tunnel): Promise<Page> {
  await person.openSettings('Phone');
  await person.page.getByRole('switch', { name: 'Remote access' }).click();
  const address = person.page.getByRole('textbox', { name: 'Address for your phone' });
  await address.fill(tunnel.address);
  tunnel.target = /http:\/\/127\.0\.0\.1:\d+/.exec(await person.page.innerText('body'))![0];
  await person.button('Save').click();
  // The tunnel has a certificate of its own.
  await person.sees(/^The certificate of this address is not valid/);
  await person.button('Connect a phone').click();
  const link = await person.page.getByRole('dialog').locator('code').innerText();
  const phone = await openPhone();
  await expectAccessible(person.page, 'phone-pairing');
  await phone.goto(link);
  await person.sees(/has scanned the code/);
  await person.button('Allow').click();
  return phone;
}
