import { AgentCapabilityError } from '#shared/apps/errors.ts';

const maxInARow = 5;
const pauseMs = 30_000;

/** The applications that have a dialog of the system open. */
const asking = new Set<string>();
/** The latest interruptions by each application. Those that go on have no end yet. */
const interruptions = new Map<string, readonly { endedAt?: number }[]>();

/**
 * Shows something for an application that the user has to deal with first. Throws after some of them in a row, or at once,
 * because the user needs time to close the application.
 */
export async function interruptUser<Answer>(
  appId: string,
  show: () => Promise<Answer>,
): Promise<Answer> {
  const startedAt = Date.now();
  const latest = (interruptions.get(appId) ?? []).filter(
    ({ endedAt = startedAt }) => startedAt - endedAt < pauseMs,
  );
  if (latest.length >= maxInARow) {
    throw new AgentCapabilityError('INVALID_REQUEST', 'The application asks too much of the user');
  }
  const own: { endedAt?: number } = {};
  interruptions.set(appId, [...latest, own]);
  try {
    return await show();
  } finally {
    const now = Date.now();
    own.endedAt = now;
    for (const earlier of latest) {
      // The user could do nothing else in the meantime.
      if (earlier.endedAt) earlier.endedAt = Math.min(earlier.endedAt + now - startedAt, now);
    }
  }
}

/** Like `interruptUser`, for a question. `ask` returns something falsy if the user refuses. */
export async function askForApp<Answer>(
  appId: string,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  const answer = await interruptUser(appId, ask);
  // Somebody who agrees wants to go on, for example with the next connector.
  if (answer) interruptions.delete(appId);
  return answer;
}

/**
 * Shows a dialog of the system for an application, and returns something falsy if the user refuses. Throws while another one
 * of it is open.
 */
export async function showAppDialog<Answer>(
  appId: string,
  show: () => Promise<Answer>,
): Promise<Answer> {
  if (asking.has(appId)) {
    throw new AgentCapabilityError('INVALID_REQUEST', 'The application has a dialog open already');
  }
  asking.add(appId);
  try {
    return await askForApp(appId, show);
  } finally {
    asking.delete(appId);
  }
}
