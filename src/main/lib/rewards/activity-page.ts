import { randomUUID } from 'node:crypto';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Page } from '#platform/shell/api.ts';
import type { Guest, Guests, GuestShell } from '#platform/shell/guests/api.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ActivityPageEvent } from '#shared/rewards/records.ts';
import { isHttpUrl } from '#shared/profile/urls.ts';
import * as z from 'zod';
import { trustedMivatroEntry } from './activity-identity.ts';
import {
  type ActivityFrame,
  getMivatroToken,
  identifyMivatroFrame,
  type MivatroSession,
} from './activity-token.ts';
import type { ReferralManifest } from './referral.ts';

const log = createCategoryLogger('ActivityPages');
const channels = { open: 'activity:open', request: 'activity:request' };
const loadTimeoutMs = 30_000;
const parametersSchema = z.record(z.string().max(100), z.string().max(20_000));

interface ActivityPageDeps {
  guests: Pick<Guests, 'create'>;
  openExternal: (url: string) => Promise<unknown>;
  getToken: (frame: ActivityFrame, session: MivatroSession) => Promise<unknown>;
}

const defaultDeps = (): ActivityPageDeps => ({
  guests: getShell().guests,
  openExternal: (url) => getShell().app.openExternal(url),
  getToken: (frame, session) => getMivatroToken(frame, session),
});

/**
 * Shows the page of the referral programme in a slot of `host` until `signal` aborts, and yields what it asks of the
 * window. It can ask for the user's token as long as the same document is shown.
 */
export async function* showReferralPage(
  { identity, entry_url: entry }: ReferralManifest,
  { host, slot }: { host: Page; slot: string },
  signal: AbortSignal,
  deps: ActivityPageDeps = defaultDeps(),
): AsyncGenerator<ActivityPageEvent> {
  if (!entry) {
    yield { type: 'unavailable' };
    return;
  }
  const events = new Emitter<ActivityPageEvent>();
  const stream = eventStream<ActivityPageEvent>(events.on, signal);
  // Nothing that the page stores is there for the next user.
  const partition = `activity-${randomUUID()}`;
  const guest = await deps.guests.create({ host, slot, partition, url: 'about:blank' });
  try {
    const openOutside = (url: string): void => {
      if (!isHttpUrl(url)) return;
      deps.openExternal(url).catch((error: unknown) => {
        log.warn('Failed to open a link of an activity', { error: errorMessage(error) });
      });
    };
    guest.onNavigate(({ url, isMainFrame, isRedirect, hasUserGesture }) => {
      if (!isMainFrame || trustedMivatroEntry(url)) return 'allow';
      if (hasUserGesture && !isRedirect) openOutside(url);
      return 'block';
    });
    guest.onNewWindow(({ url, hasUserGesture }) => {
      if (hasUserGesture) openOutside(url);
    });
    guest.onLoaded(() => events.emit({ type: 'loaded' }));
    guest.onLoadFailed(({ errorDescription }) => {
      // A link that was blocked leaves the page as it is.
      if (errorDescription !== 'ERR_ABORTED') events.emit({ type: 'unavailable' });
    });
    await connectPage(guest, identity, deps, events);
    const what = 'Loading the page of an activity';
    withDeadline(loadTimeoutMs, () => guest.load(entry), { signal, what }).catch(
      (error: unknown) => {
        if (signal.aborted) return;
        log.warn('Failed to load the page of an activity', { error: errorMessage(error) });
        events.emit({ type: 'unavailable' });
      },
    );
    yield* stream;
  } finally {
    await guest.close();
  }
}

async function connectPage(
  guest: Pick<Guest, 'addBridge'>,
  identity: MivatroSession['identity'],
  { getToken }: Pick<ActivityPageDeps, 'getToken'>,
  events: Emitter<ActivityPageEvent>,
): Promise<void> {
  const frame: ActivityFrame = { document: undefined };
  let session: MivatroSession | undefined;
  let firstPage: unknown;
  const answer = (method: unknown, parameters: unknown): unknown => {
    switch (method) {
      case 'token':
        if (session) return getToken(frame, session);
        throw new Error('Activity identity unavailable');
      case 'startTask':
        events.emit({ type: 'start-task', parameters: parametersSchema.parse(parameters) });
        return true;
      case 'close':
        events.emit({ type: 'close' });
        return true;
      default:
        throw new Error('Unknown request');
    }
  };
  await guest.addBridge({
    script: `(shell) => (${String(openActivityBridge)})(shell, ${JSON.stringify(channels)})`,
    answer(channel, [documentId, subject, parameters], { address }) {
      if (!trustedMivatroEntry(address)) throw new Error('Unknown request');
      if (channel === channels.open) {
        frame.document = { id: String(documentId), address };
        firstPage ??= subject;
        // The user may load the page again.
        if (subject === firstPage) {
          session = { identity, document: identifyMivatroFrame(frame)!, referralShare: true };
        }
        return true;
      }
      if (documentId !== frame.document?.id) throw new Error('Mivatro session changed');
      return answer(subject, parameters);
    },
  });
}

// This function is serialised into pages, so it may reference nothing but its arguments.

/** Lets a document ask the application, under an id that no other document has. */
function openActivityBridge(shell: GuestShell, names: typeof channels): void {
  if (location.protocol !== 'https:') return;
  const id = crypto.randomUUID();
  const opened = shell.invoke(names.open, id, location.href.split('#')[0]);
  const request = async (method: string, parameters?: unknown): Promise<unknown> => {
    await opened;
    return shell.invoke(names.request, id, method, parameters);
  };
  Object.defineProperty(window, 'nuvikworkActivity', { value: Object.freeze({ request }) });
}
