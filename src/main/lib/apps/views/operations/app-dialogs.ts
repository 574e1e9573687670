import { AgentCapabilityError } from '#shared/apps/errors.ts';

/** The applications that have a dialog of the system open. */
const asking = new Set<string>();

/** Shows a dialog of the system for an application. Throws while another one of it is open. */
export async function showAppDialog<Answer>(
  appId: string,
  show: () => Promise<Answer>,
): Promise<Answer> {
  if (asking.has(appId)) {
    throw new AgentCapabilityError('INVALID_REQUEST', 'The application has a dialog open already');
  }
  asking.add(appId);
  try {
    return await show();
  } finally {
    asking.delete(appId);
  }
}
