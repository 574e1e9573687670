import { createPageLogger } from '../logging/page-logger.ts';

const log = createPageLogger('ArtifactWebPreview');

interface Destination {
  target: string;
  pageClient: object;
}

/** The state of loading a web artifact. A higher `attempt` starts the next load. */
interface WebPreviewState {
  attempt: number;
  /** The kind "auto-login" means that the page needs a sign-in hand-over. */
  pendingOpening?: Destination & { kind: string; continuation?: string };
  /** Makes the load of that attempt continue without the hand-over. */
  directRequest?: Destination & { attempt: number; continuation: string };
  error?: unknown;
  isLoading?: boolean;
}

interface ActionContext extends Destination {
  resourceType: string;
  isCurrent: () => boolean;
  track: (event: 'ARTIFACT_SPACE_ACTION_CLK', fields: Record<string, string>) => void;
}

/** Returns the state after "Open directly" or "Retry". An outdated action leaves it unchanged. */
export function applyWebPreviewAction(
  state: WebPreviewState,
  openDirectly: boolean,
  { target, pageClient, resourceType, isCurrent, track }: ActionContext,
): WebPreviewState {
  const pending = state.pendingOpening;
  const isForeign = pending && (pending.target !== target || pending.pageClient !== pageClient);
  const continuation = openDirectly && pending?.kind === 'auto-login' && pending.continuation;
  if (!isCurrent() || isForeign || (openDirectly && !continuation)) {
    log.info('Artifact web preview action discarded', { reason: 'not_current' });
    return state;
  }
  log.info('Artifact web preview action', {
    appKind: resourceType,
    action: openDirectly ? 'open_directly' : 'retry',
  });
  track('ARTIFACT_SPACE_ACTION_CLK', {
    entry: 'detail_toolbar',
    action: openDirectly ? 'web_preview_continue_ordinary' : 'web_preview_retry',
    resourceType,
  });
  const attempt = state.attempt + 1;
  return {
    attempt,
    ...(continuation && { directRequest: { attempt, target, pageClient, continuation } }),
  };
}
