import { expect, it } from 'vitest';
import { type AuthorizationStart, SpaceConnectorAuthorization } from './space-authorization.ts';

const start: AuthorizationStart = { kind: 'oauth', session: {}, version: 3, nonce: 'n' };

function openPanel(outcome: { signIn?: () => Promise<string>; completion?: unknown } = {}) {
  const events: unknown[] = [];
  const panel = new SpaceConnectorAuthorization({
    authorizeOAuth: (_session, { automaticRegistration }) => {
      events.push({ automaticRegistration });
      return outcome.signIn?.() ?? Promise.resolve('c1');
    },
    completeMarketConnectorAuthorization: async (_key, request) => {
      events.push(request);
      if (outcome.completion) throw outcome.completion;
    },
    panel: { reset: () => events.push('reset'), reload: async () => void events.push('reload') },
    onChanged: ({ isBusy, errorStatus }) => events.push(isBusy ? 'busy' : { errorStatus }),
  });
  const authorize = (given: AuthorizationStart = start) =>
    panel.runConnectorAuthorizationAction((signal) =>
      panel.authorizeSpaceConnector('mail', given, signal),
    );
  return { panel, events, authorize };
}

const request = { expected_version: 3, nonce: 'n', connection_id: 'c1' };
const idle = { errorStatus: undefined };

it('completes with a new or an existing connection, one action at a time', async () => {
  const { events, authorize } = openPanel();
  await Promise.all([authorize({ ...start, automatic_registration: true }), authorize()]);
  const signedIn = [{ automaticRegistration: true }, request, 'reset', 'reload', idle];
  expect(events.splice(0)).toEqual(['busy', ...signedIn]);
  await authorize({ ...start, connection_id: 'c1' });
  expect(events).toEqual(['busy', request, 'reset', 'reload', idle]);
});

it.each([
  ['a missing session', { ...start, session: undefined }, {}, [{ errorStatus: 0 }]],
  [
    'a changed connector',
    { ...start, connection_id: 'c1' },
    { completion: Object.assign(new Error('Conflict'), { status: 409 }) },
    [request, 'reset', 'reload', { errorStatus: 409 }],
  ],
  [
    'a closed sign-in window',
    start,
    { signIn: () => Promise.reject(new DOMException('Closed', 'AbortError')) },
    [{ automaticRegistration: false }, 'reset', 'reload', idle],
  ],
])('ends an authorisation after %s', async (_case, given, outcome, expected) => {
  const { events, authorize } = openPanel(outcome);
  await authorize(given);
  expect(events).toEqual(['busy', ...expected]);
});

it('sends nothing once the panel has closed', async () => {
  let finish = (_id: string): void => {};
  const signIn = () => new Promise<string>((resolve) => (finish = resolve));
  const { panel, events, authorize } = openPanel({ signIn });
  const running = authorize();
  panel.abort();
  finish('c1');
  await running;
  expect(events).toEqual(['busy', { automaticRegistration: false }, idle]);
});
