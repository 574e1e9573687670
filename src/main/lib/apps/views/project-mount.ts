import type { AppViewProjection, InstalledAppView } from '#shared/apps/views.ts';
import type { ViewMountRecord } from './view-mount-records.ts';

/** Returns what the workbench needs to know about a mount of an installed view. */
export function projectMount(
  { scope, container, context, key, layoutId, contentOwner, developmentPreview }: ViewMountRecord,
  entry: InstalledAppView,
): AppViewProjection {
  const { viewInstanceId, viewId, input, session } = context;
  return Object.freeze({
    appId: scope.appId,
    ...(layoutId !== undefined && { layoutId }),
    ...(session && { sessionId: session.sessionId }),
    viewInstanceId,
    viewId,
    visible: false,
    container,
    entry,
    intent: {
      appId: scope.appId,
      viewId,
      ...(input !== undefined && { input }),
      ...(key !== undefined && { key }),
    },
    ...(contentOwner && { contentOwner }),
    ...(developmentPreview !== undefined && { developmentPreview }),
  });
}
