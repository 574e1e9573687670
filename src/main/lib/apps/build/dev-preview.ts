import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppLogEntry } from '../logs/app-log-query.ts';
import { redactKnownSecrets } from '../runtime/worker-logs.ts';

/** One view of an installed application. */
export interface AppViewInstance extends AppScope {
  readonly viewInstanceId: string;
}

interface ViewLifecycleEvent {
  readonly kind: 'attached' | 'detached' | 'removed';
  readonly scope: AppScope;
  readonly mountId: string;
}

/** The views of applications, as far as previews need them. */
export interface PreviewViews {
  readonly registry: {
    readonly subscribeLifecycle: (listener: (event: ViewLifecycleEvent) => void) => Dispose;
  };
  readonly mounts: {
    readonly closeForHost: (
      appId: string,
      mountId: string,
      request: { readonly signal: AbortSignal; readonly deadlineAt: number },
    ) => Promise<unknown>;
  };
}

const closeTimeoutMs = 30_000;
const watches = new Set<string>();

/** Closes a development preview together with the view that has opened it. */
export function closeDevPreviewWithOwner(
  owner: AppViewInstance,
  preview: AppViewInstance,
  views: PreviewViews,
  log: Pick<CategoryLogger, 'warn'>,
): void {
  const toKey = ({ appId, installationId, viewInstanceId }: AppViewInstance): string[] => [
    appId,
    installationId,
    viewInstanceId,
  ];
  const key = JSON.stringify([toKey(owner), toKey(preview)]);
  if (watches.has(key)) return;
  watches.add(key);
  const isAbout = (view: AppViewInstance, { scope, mountId }: ViewLifecycleEvent): boolean =>
    mountId === view.viewInstanceId &&
    scope.appId === view.appId &&
    scope.installationId === view.installationId;
  const stop = views.registry.subscribeLifecycle((event) => {
    if (event.kind !== 'removed') return;
    const isOwner = isAbout(owner, event);
    if (!isOwner && !isAbout(preview, event)) return;
    stop();
    watches.delete(key);
    if (!isOwner) return;
    const { appId, viewInstanceId } = preview;
    const request = {
      signal: AbortSignal.timeout(closeTimeoutMs),
      deadlineAt: Date.now() + closeTimeoutMs,
    };
    views.mounts.closeForHost(appId, viewInstanceId, request).catch((error: unknown) => {
      log.warn('开发预览关闭结果未确认', { appId, viewInstanceId, phase: 'owner-removed', error });
    });
  });
}

const maxDigestEntries = 20;
const maxMessageLength = 4000;

/** Returns the errors that the log has about a preview, without secrets. */
export function redactAppBuildLog(
  records: readonly AppLogEntry[],
  viewInstanceId: string,
): Pick<AppLogEntry, 'id' | 'timestamp' | 'source' | 'message'>[] {
  return records
    .filter(
      ({ level, origin, message }) =>
        level === 'error' || (origin === 'stderr' && /error|exception/i.test(message)),
    )
    .filter(
      ({ source, fields }) =>
        source !== 'ui' ||
        fields.viewInstanceId === undefined ||
        fields.viewInstanceId === viewInstanceId,
    )
    .slice(0, maxDigestEntries)
    .map(({ id, timestamp, source, message }) => ({
      id,
      timestamp,
      source,
      message: redactBuildText(message),
    }));
}

const hidden = '[redacted]';
// In JSON, both the name and the value are quoted.
const secretValue =
  /((?:password|token|secret|api[_-]?key)["']?\s*[:=]\s*)("(?:[^"\\]|\\.)*"?|'(?:[^'\\]|\\.)*'?|[^\s,;]+)/gi;

/** Returns what a build or a preview has printed, without secrets and the user's name. */
export function redactBuildText(text: string): string {
  const withoutBearer = text.replaceAll(/\b(Bearer)\s+[^\s,;"']+/gi, `$1 ${hidden}`);
  return redactKnownSecrets(withoutBearer, hidden)
    .replaceAll(secretValue, `$1${hidden}`)
    .replaceAll(/\/(?:Users|home)\/[^/\s"']+/g, '[user]')
    .slice(0, maxMessageLength);
}
