import { AgentCapabilityError } from '#shared/apps/errors.ts';

const maxInARow = 5;
const pauseMs = 30_000;

/** The applications that have a dialog of the system open. */
const asking = new Set<string>();
/** When the latest interruptions by each application have ended. */
const endedAt = new Map<string, readonly number[]>();

/**
 * Shows something for an application that the user has to deal with first. Throws after some of them in a row, because the
 * user needs time to close the application.
 */
export async function interruptUser<Answer>(
  appId: string,
  show: () => Promise<Answer>,
): Promise<Answer> {
  const startedAt = Date.now();
  const [first = 0, ...others] = endedAt.get(appId) ?? [];
  if (others.length + 1 === maxInARow && startedAt - first < pauseMs) {
    throw new AgentCapabilityError('INVALID_REQUEST', 'The application asks too much of the user');
  }
  try {
    return await show();
  } finally {
    const now = Date.now();
    // The user could do nothing else in the meantime.
    const earlier = (endedAt.get(appId) ?? []).map((at) => Math.min(at + now - startedAt, now));
    endedAt.set(appId, [...earlier, now].slice(-maxInARow));
  }
}

/** Like `interruptUser`, for a question. `ask` returns something falsy if the user refuses. */
export async function askForApp<Answer>(
  appId: string,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  const answer = await interruptUser(appId, ask);
  // Somebody who agrees wants to go on, for example with the next connector.
  if (answer) endedAt.delete(appId);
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
