import { expect, it } from 'vitest';
import type { BrowserPipe } from '../browser/pipe.ts';
import { GuestBridges } from './guest-bridges.ts';
import { GuestScripts } from './guest-scripts.ts';
import { GuestTarget } from './target.ts';

const office = 'https://office.example';
const other = 'https://other.example';

/** Reports documents and calls as the browser does, which tells a document's address apart, before or after. */
function watchGuest() {
  const guest = { address: '' };
  const bridges = new GuestBridges(new GuestScripts(), () => guest.address);
  let name = '';
  const send = async (_method: string, params: { name: string }) => void (name = params.name);
  const ids = { targetId: 'main', sessionId: 'session' };
  const target = new GuestTarget({ send } as unknown as BrowserPipe, ids);
  bridges.watch(target);
  let lastId = 0;
  return {
    guest,
    bridges,
    showDocument: (origin: string, frameId = 'main'): number => {
      lastId += 1;
      const context = { id: lastId, uniqueId: '', origin, auxData: { frameId, isDefault: true } };
      target.receive('Runtime.executionContextCreated', { context });
      return lastId;
    },
    call: (executionContextId: number): void => {
      const payload = '{"channel":"call","args":[]}';
      target.receive('Runtime.bindingCalled', { name, payload, executionContextId });
    },
  };
}

it('names the document that calls while another one takes its place', async () => {
  const { guest, bridges, showDocument, call } = watchGuest();
  const addresses: string[] = [];
  const bridge = await bridges.add({
    script: '',
    answer: (_channel, _args, { address }) => void addresses.push(address),
  });
  guest.address = `${office}/start?day=1`;
  const former = showDocument(office);
  call(former);
  // The address of the next document is known before the former one has gone.
  guest.address = `${other}/`;
  call(former);
  expect(bridge.address).toBe(`${office}/`);
  // The next document calls before its address is known.
  guest.address = `${office}/start`;
  const next = showDocument(other);
  call(next);
  expect(bridge.address).toBe(`${other}/`);
  // The former one may still call, and a frame of the same site always can.
  call(former);
  call(showDocument(office, 'frame'));
  // A document without a site of its own, such as a sandboxed one, has no address that anybody trusts.
  call(showDocument('://'));
  expect(addresses).toEqual([`${office}/start?day=1`, `${office}/`, `${other}/`, 'about:blank']);
});
