import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { isRecord } from '#shared/json.ts';
import { poll } from './notebook-tokens.ts';

const DEFAULT_ORG_ID_WAIT_TIMEOUT_MS = 5000;
const DEFAULT_ORG_ID_WAIT_INTERVAL_MS = 200;

interface OrgContext {
  isUserKnown: boolean;
  orgId?: string;
}

function resolveCurrentOrgContext(): OrgContext {
  const user = getAuthManagerV2().getUser();
  return { isUserKnown: user !== undefined, orgId: user?.orgId ?? undefined };
}

/** Waits until the user is known, and returns their organisation's id. Returns undefined for a personal account. */
export async function waitForLomiraNotebookOrgId(
  timeoutMs = DEFAULT_ORG_ID_WAIT_TIMEOUT_MS,
  intervalMs = DEFAULT_ORG_ID_WAIT_INTERVAL_MS,
  readContext = resolveCurrentOrgContext,
): Promise<string | undefined> {
  const known = await poll(
    () => {
      const context = readContext();
      return context.orgId || context.isUserKnown ? context : undefined;
    },
    { timeoutMs, intervalMs },
  );
  return known?.orgId || undefined;
}

/** Returns the organisations of the notebooks in a shared list. Malformed items are skipped. */
export function extractSharedNotebookOrgContexts(answer: unknown): { id: string; orgId: string }[] {
  if (!isRecord(answer) || !Array.isArray(answer.notebooks)) return [];
  return answer.notebooks.flatMap((item: unknown) => {
    const notebook = isRecord(item) && isRecord(item.notebook) ? item.notebook : {};
    const { id, orgId } = notebook;
    return typeof id === 'string' && typeof orgId === 'string' ? [{ id, orgId }] : [];
  });
}
