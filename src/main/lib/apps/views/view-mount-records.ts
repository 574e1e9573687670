import {
  AgentCapabilityError,
  type AgentCapabilityErrorCode,
  type SessionReference,
} from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type {
  AppViewContainer,
  AppViewContentOwner,
  AppViewIntent,
  AppViewPresentation,
  ViewOrigin,
} from '#shared/apps/views.ts';
import { canonicalJson } from '#shared/json.ts';

export interface ViewMountContext {
  readonly viewInstanceId: string;
  readonly viewId: string;
  readonly input?: unknown;
  /** The session that the view serves. */
  readonly session?: SessionReference;
}

export interface OpenRequest extends AppViewIntent {
  readonly scope: AppScope;
  readonly container: AppViewContainer;
  readonly installationRevision: string;
  readonly runtimeRevision: string;
  readonly session?: SessionReference;
  readonly contentOwner?: AppViewContentOwner;
  /** The view is the main content of its container. */
  readonly root?: boolean;
  readonly developmentPreview?: unknown;
}

export type Presenter = (presentation: AppViewPresentation) => void;

/** One showing of a view in the workbench. */
export interface ViewMountRecord {
  readonly scope: AppScope;
  readonly container: AppViewContainer;
  readonly context: ViewMountContext;
  readonly key?: string;
  readonly root: boolean;
  readonly installationRevision: string;
  readonly runtimeRevision: string;
  readonly contentOwner?: AppViewContentOwner;
  readonly developmentPreview?: unknown;
  /** The tab or slot that shows the mount. */
  layoutId?: string;
  opened: boolean;
  /** The page of the window that the mount belongs to. */
  webContentsId?: number;
  origin?: ViewOrigin;
  /** The tab for which a restored mount waits for its document. */
  restoration?: { readonly layoutId: string };
  present?: Presenter;
  presentation?: AppViewPresentation;
  presentationSourceRevision?: number;
  uiState?: unknown;
}

export type ViewLifecycleEvent =
  | {
      readonly kind: 'attached';
      readonly scope: AppScope;
      readonly mountId: string;
      readonly origin: ViewOrigin;
    }
  | {
      readonly kind: 'detached' | 'removed';
      readonly scope: AppScope;
      readonly mountId: string;
    };

export const capabilityError = (
  code: AgentCapabilityErrorCode,
  message: string,
): AgentCapabilityError => new AgentCapabilityError(code, message);

export function sessionViewContainerKey(container: AppViewContainer): string {
  return canonicalJson(container);
}

export const isSameScope = (a: AppScope, b: AppScope): boolean =>
  a.appId === b.appId && a.installationId === b.installationId;

export const isSameContainer = (a: AppViewContainer, b: AppViewContainer): boolean =>
  sessionViewContainerKey(a) === sessionViewContainerKey(b);
