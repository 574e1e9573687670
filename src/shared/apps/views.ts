import type { AppFailureEnvelope, SessionReference } from './errors.ts';
import type { AppPresentation, FileEntrypoint } from './manifest.ts';
import type { SidebarTask } from '../sidebar/sidebar-records.ts';
import type { LocalizedText } from './structure.ts';

/** The scheme of the documents of views. Its address grammar is in `embedded-apps/app-view-url.ts`. */
export const APP_VIEW_SCHEME = 'nkapp';

/**
 * The type of the message that a view posts to `top` once it can take its port, also after a reload. Each document needs
 * a registration and a port of its own.
 */
export const APP_VIEW_READY = 'nuvikwork/app-view/ready';

/**
 * The type of the message with which the page gives a view its port: `{ type, grant }`. The page frames the enclosing
 * page, so the view's window is `iframe.contentWindow[0]`. Over the port, both ends speak JSON-RPC as `AppHostConnection`
 * does, with the view as the application. The host context carries the theme and the language. The enclosing page follows
 * the theme too, if the page posts it `{ theme: { 'color-scheme': 'dark' } }`.
 */
export const APP_VIEW_PORT_OFFER = 'nuvikwork/app-view/port';

/** The extension methods of the connection between a page and a view. Each result is an object. */
export const APP_VIEW_METHODS = {
  /**
   * View to page: `{ callId, command, input }` calls a command of the application and gives `{ value }`. An error has the
   * code of the failure in `data.code`.
   */
  invoke: 'nuvikwork/app-view/v1/invoke',
  /** View to page: `{ title, icons }`, how the document wants to appear in its tab. */
  present: 'nuvikwork/app-view/v1/present',
  /** View to page: `{ appId }` gives `{ code }`, with which the application's server learns who the user is. */
  authorizationCode: 'nuvikwork/app-view/v1/authorizationCode',
  /** View to page: `{ toolbar }`, the controls above a view that shows a file. `ViewerToolbarHost` checks them. */
  fileHeader: 'nuvikwork/app-view/v1/fileHeader',
  /** Page to view: `{ action, value }`, what the user has done there. */
  fileHeaderAction: 'nuvikwork/app-view/v1/fileHeaderAction',
  /** Page to view: `{ event, payload }`, an event that the application has emitted. */
  event: 'nuvikwork/app-view/v1/event',
  /** Page to view: `{ callId, sequence, payload }`, the progress of a call. */
  progress: 'nuvikwork/app-view/v1/progress',
  /** Page to view: `{ state }`, "reset" or "closed". */
  state: 'nuvikwork/app-view/v1/state',
  /** Page to view: gives `{ confirmationRequired }`, true if closing the view would lose the user's work. */
  checkBeforeClose: 'nuvikwork/app-view/v1/checkBeforeClose',
} as const;

/** Where the workbench shows a view: in a place of its own, or beside a conversation. */
export type AppViewContainer =
  | { readonly kind: 'application'; readonly id: string }
  | { readonly kind: 'session'; readonly session: SessionReference };

/** Returns the id of the container that a view has for itself. */
export function createAppViewContainerId(
  appId: string,
  viewId: string,
  installationRevision: string,
): string {
  return `nkapp:${appId}:${viewId}:${installationRevision}`;
}

/** Which view to open, and with what. Two opens with the same key mean the same view. */
export interface AppViewIntent {
  readonly viewId: string;
  readonly input?: unknown;
  readonly key?: string;
}

/** An installed application, as pages and the host see it. */
export interface InstalledAppEntry {
  readonly appId: string;
  readonly installationId: string;
  /** Changes whenever the package is replaced. */
  readonly installationRevision: string;
  readonly name: string;
  readonly version: string;
  readonly displayName?: LocalizedText;
  readonly enabled: boolean;
  /** False while the application cannot run. */
  readonly available: boolean;
  readonly presentation?: AppPresentation;
  /** Set if the application has a place beside tasks, perhaps with a view. */
  readonly workbench?: { readonly contributionId: 'main'; readonly viewId?: string };
  /** True for an application that serves a part of the product, and that users do not open by themselves. */
  readonly hostIntegration?: true;
  /** The views with an entry in the sidebar. */
  readonly sidebarViewIds: readonly string[];
  readonly views: readonly InstalledAppView[];
}

export interface InstalledAppView {
  readonly viewId: string;
  readonly title: string;
  /** "required" for a view that works only beside a conversation. */
  readonly mainSession: 'none' | 'required';
  readonly runtimeRevision: string;
  readonly entrypoints?: readonly FileEntrypoint[];
}

/** "unsupported" where applications cannot run. */
export interface AppCatalogSnapshot<Entry> {
  readonly status: 'pending' | 'ready' | 'unsupported';
  readonly entries: readonly Entry[];
}

/** A view that has an entry in the sidebar. */
export interface AppSidebarEntry {
  readonly appId: string;
  readonly viewId: string;
  readonly installationRevision: string;
  readonly name: string;
  readonly displayName?: LocalizedText;
}

/** The conversations of an application's agent, as the sidebar lists them. */
export interface AppTaskGroup {
  readonly appId: string;
  /** The id, if the application is no longer installed. */
  readonly name: string;
  readonly displayName?: LocalizedText;
  /** False while nobody can start a new conversation with the agent. */
  readonly available: boolean;
  /** The view that the sidebar offers for the application. */
  readonly application: AppSidebarEntry | null;
  /** Most recently used first. */
  readonly tasks: readonly SidebarTask[];
}

/**
 * What a view may ask of the page, as long as the user works in the view. "open-link" arrives as a message of the page
 * client (`embedded-apps/page-client.ts`), as from the views of connectors.
 */
export type AppViewOperation = 'message' | 'input.prefill' | 'input.addAttachment' | 'open-link';

/** What a page names to show a view. */
export interface AppViewOpening extends AppViewIntent {
  readonly appId: string;
  /** Names the tab or slot. Opening the view there again gives the same view instance. */
  readonly layoutId: string;
  /** The view instance for which the application has asked the window to open the tab. */
  readonly viewInstanceId?: string;
  /** The conversation beside the view. */
  readonly conversation?: AppViewConversation;
}

/**
 * The registration of one document of a view. It ends with the document, and a reload needs a new one. The page listens to
 * the pushes for the document before it connects.
 */
export interface AppViewDocument {
  readonly documentId: string;
  readonly viewInstanceId: string;
  readonly appId: string;
  readonly appName: string;
  readonly viewId: string;
  readonly title: string;
  /** The logical address for the page's frame. It leads to the enclosing page. */
  readonly address: string;
  /** The logical origin of the view inside, to which the page posts the port. */
  readonly origin: string;
  readonly operations: readonly AppViewOperation[];
  /** The conversation beside the view, if there is one. */
  readonly conversation: AppViewConversation | null;
  readonly bindingRevision: number;
  /** Set if the document may ask for authorization codes. */
  readonly authorization?: AppViewAuthorization;
}

/** For which application of the open platform a document may ask for authorization codes. */
export interface AppViewAuthorization {
  readonly authorizationCode: true;
  readonly authorizationApp?: {
    /** The platform's id of the application. */
    readonly appId: string;
    readonly name: string;
    readonly iconUrl?: string;
  };
  /** Lets the document ask for any application, to try out authorizations. */
  readonly authorizationTester?: true;
}

/** The document that is attached to a mounted view, and the page that shows it. */
export interface ViewOrigin {
  readonly mountId: string;
  readonly routeId: string;
  readonly bindingId: string;
  readonly webContentsId: number;
}

export interface AppViewConversation {
  readonly chatId: string;
  readonly subChatId: string;
}

export const appViewCloseReasons = ['user-close', 'external-open'] as const;
export type AppViewCloseReason = (typeof appViewCloseReasons)[number];
export const appViewClosePhases = ['prepare', 'commit', 'cancel'] as const;
export type AppViewClosePhase = (typeof appViewClosePhases)[number];

/** A step of closing a view whose application takes part in it. */
export interface AppViewCloseRequest {
  readonly operationId: string;
  readonly reason: AppViewCloseReason;
  readonly deadlineAt: number;
  readonly phase: AppViewClosePhase;
}

export interface AppViewCloseResult {
  readonly operationId: string;
  readonly reason: AppViewCloseReason;
  readonly deadlineAt: number;
  readonly phase: AppViewClosePhase | 'aborted' | 'unknown';
  readonly outcome: 'prepared' | 'committed' | 'aborted' | 'cancelled' | 'blocked' | 'unknown';
  readonly code?: string;
}

/** What a page asks of the main process for a document. */
export type AppViewMessage =
  /** Gives an `AppViewBinding`. The application starts if it does not run. */
  | { readonly kind: 'connect'; readonly requestId: string }
  /** Ends a "connect" or an "invoke", also one that has not arrived yet. */
  | {
      readonly kind: 'cancel';
      readonly bindingId?: string;
      readonly requestId: string;
      readonly delivery: 'standard-v1';
    }
  /** Gives an `AppViewInvokeReply`. */
  | {
      readonly kind: 'invoke';
      readonly bindingId: string;
      readonly delivery: 'standard-v1';
      readonly requestId: string;
      readonly operation: string;
      readonly input: unknown;
      readonly timeoutMs?: number;
    }
  /** Gives an `AppViewSessionContext`. */
  | { readonly kind: 'session-context'; readonly bindingId: string }
  | { readonly kind: 'detach'; readonly bindingId: string }
  /** Gives an `AppViewCloseResult`. */
  | ({ readonly kind: 'close'; readonly bindingId: string } & AppViewCloseRequest)
  /** Ends the registration of the document. */
  | { readonly kind: 'release' }
  /** Gives true if the user can sign in to the application's own service with their account. */
  | { readonly kind: 'authorization-code-available' }
  /** "authorization-code" gives an `AppViewCodeResult`, unless it is cancelled. */
  | {
      readonly kind: 'authorization-code' | 'authorization-code-cancel';
      readonly requestId: string;
    };

export type AppViewCodeResult =
  | { readonly ok: true; readonly code: string; readonly expiresIn: number }
  | { readonly ok: false; readonly code: 'TARGET_INVALID' };

export interface AppViewBinding {
  readonly bindingId: string;
  readonly bindingRevision: number;
  /** True if closing the view runs through the phases of `AppViewCloseRequest`. */
  readonly preparesClose: boolean;
}

export interface AppViewInvokeReply {
  /** The progress that was pushed before the result. The page delivers it first. */
  readonly lastProgressSequence: number;
  readonly result: { readonly ok: true; readonly value: unknown } | AppFailureEnvelope;
}

export interface AppViewSessionContext {
  readonly conversation: AppViewConversation | null;
}

export type AppViewReply = { readonly ok: true; readonly value: unknown } | AppFailureEnvelope;

/** What the main process tells a document's page. "app/event" carries events, "app/binding" everything else. */
export type AppViewPush =
  | {
      readonly method: 'app/event';
      readonly message: {
        readonly bindingId: string;
        readonly event: string;
        readonly payload: unknown;
      };
    }
  | {
      readonly method: 'app/binding';
      readonly message: { readonly bindingId: string } & (
        | {
            readonly kind: 'progress';
            readonly requestId: string;
            readonly sequence: number;
            readonly progress: unknown;
          }
        | { readonly kind: 'context'; readonly context: AppViewSessionContext }
        | { readonly kind: 'reset' }
        | { readonly kind: 'closed' }
      );
    };

/** What the workbench is told about a mounted view. */
export interface AppViewProjection {
  readonly appId: string;
  readonly layoutId?: string;
  readonly sessionId?: string;
  readonly viewInstanceId: string;
  readonly viewId: string;
  readonly visible: false;
  readonly container: AppViewContainer;
  readonly intent: AppViewIntent & { readonly appId: string };
  readonly entry: InstalledAppView;
  readonly contentOwner?: AppViewContentOwner;
  readonly developmentPreview?: unknown;
  readonly presentationRoot?: true;
}

/** What owns the content of a view, such as the file that it shows. */
export type AppViewContentOwner = { readonly type: 'file'; readonly [field: string]: unknown };

/**
 * Asks the window to open, show or close a view, or to tell how it is presented. The window first admits the request,
 * and then answers it with an `AppViewDisplayAnswer`.
 */
export interface AppViewDisplayRequest {
  readonly requestId: string;
  /** The answer repeats these two. */
  readonly serverName: string;
  readonly subChatId: string;
  readonly kind: 'open' | 'show' | 'close' | 'presentation';
  readonly projection: AppViewProjection;
  readonly deadlineAt: number;
}

/** Asks the window to open an application's input box in the composer of a conversation. */
export interface AppInputBoxRequest {
  readonly requestId: string;
  readonly serverName: string;
  readonly subChatId: string;
  readonly kind: 'input-box';
  readonly payload: unknown;
  readonly deadlineAt: number;
}

/** The `kind` with which a window answers an `AppViewDisplayRequest`. */
export const APP_VIEWS_RESPONSE = 'agent-views/response';
/** The `kind` with which a window answers a request for the composer of a conversation. */
export const APP_INPUT_BOX_RESPONSE = 'input-box/response';

export interface AppViewDisplayAnswer {
  readonly kind: typeof APP_VIEWS_RESPONSE | typeof APP_INPUT_BOX_RESPONSE;
  readonly requestId: string;
  readonly ok: boolean;
  /** An `AppViewDisplayResult`, or what the input box returns. */
  readonly value?: unknown;
  readonly error?: { readonly code?: string; readonly message?: string };
}

export interface AppViewDisplayResult {
  /** Answers "open": the tab or slot that shows the view. */
  readonly layoutId?: string;
  /** Answers "presentation". */
  readonly presentation?: AppViewPresentation;
  /** Answers "close". */
  readonly closeOutcome?: 'closed' | 'cancelled' | 'stale';
  readonly changed?: boolean;
}

export interface AppViewPresentation {
  /** The user works in the view. */
  readonly active: boolean;
  readonly visible: boolean;
  /** Rises with each change. */
  readonly revision: number;
}
