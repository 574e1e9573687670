import * as z from 'zod';
import type { AgentEvent, AgentEventErrorCode } from '../embedded-apps/agent-event-records.ts';
import { taskSourceSchema } from '../in-app-browser/session-ref.ts';

/** Names a guest and the document that a request is about. An outdated name is refused. */
const guestNameSchema = z.object({
  ticketId: z.string().min(1),
  handle: z.string().min(1),
  generation: z.int(),
  documentGeneration: z.int(),
});

export type StandardWebGuestName = z.infer<typeof guestNameSchema>;

/** The guest of a ticket. `GuestView` shows it in the slot named like `handle`. */
export interface StandardWebGuest {
  readonly handle: string;
  /** Rises when another guest takes its place. */
  readonly generation: number;
  /** Rises with each document. */
  readonly documentGeneration: number;
  /** Changes with each endpoint that a document gets. */
  readonly deliveryNonce: string;
  readonly partition: string;
  /** The address of the current document, without any ticket. */
  readonly documentUrl: string;
}

export const standardWebOpeningFailures = [
  'target-invalid',
  'auto-login',
  'forbidden',
  'invalid',
  'failed',
] as const;
export type StandardWebOpeningFailure = (typeof standardWebOpeningFailures)[number];

export interface StandardWebDiagnostic {
  readonly status?: number;
  readonly code?: string;
  readonly requestId?: string;
}

/** A ticket as its page sees it. */
export interface StandardWebOpening {
  readonly id: string;
  readonly appId: string;
  readonly url: string;
  readonly guest?: StandardWebGuest;
  readonly resourceNavigation?: { readonly resourceId: string };
  /** Where the guest has been led. It never carries a ticket. */
  readonly navigationUrl?: string;
  /** Why the user could not be signed in. The page offers to retry, or to open without that. */
  readonly openingFailure?: StandardWebOpeningFailure;
  readonly openingDiagnostic?: StandardWebDiagnostic;
  /** The page of the in-app browser that shows the application, if one does. */
  readonly managedBrowserPage?: { readonly scopeId: string; readonly tabId: string };
  /** Set for a ticket that belongs to a page of the in-app browser. */
  readonly browserPage?: {
    readonly tabId: string;
    readonly subChatId?: string;
    readonly presented: boolean;
  };
}

/** What a page is opened for: a conversation, or a task that runs elsewhere. */
const standardWebSourceSchema = z.union([
  z.object({ chatId: z.string().min(1), subChatId: z.string().min(1) }),
  z.object({ cloudSource: taskSourceSchema }),
]);
export type StandardWebSource = z.infer<typeof standardWebSourceSchema>;

/**
 * Begins with "open", which returns null if no rule claims the address, and "external" if it has been opened outside the
 * application. "admit" and "navigate" follow.
 */
export const standardWebRequestSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('open'),
    url: z.string().min(1),
    source: standardWebSourceSchema,
    environment: z
      .object({ locale: z.unknown(), theme: z.unknown(), timeZone: z.unknown() })
      .partial()
      .optional(),
    /** Opens without signing the user in. */
    ordinary: z.boolean().optional(),
    openingTrace: z.unknown().optional(),
  }),
  z.object({ kind: z.literal('admit'), ticketId: z.string() }),
  z.object({ kind: z.literal('navigate'), ticketId: z.string() }),
  z.object({ kind: z.literal('release'), ticketId: z.string() }),
  guestNameSchema.extend({ kind: z.literal('connect') }),
  guestNameSchema.extend({
    kind: z.literal('present-guest'),
    presented: z.boolean(),
    loaded: z.boolean().optional(),
    sideCloseEligible: z.boolean().optional(),
    presentationSequence: z.int().optional(),
  }),
  guestNameSchema.extend({ kind: z.literal('capture-guest-close') }),
  guestNameSchema.extend({
    kind: z.literal('close-guest'),
    revision: z.int().nullable(),
    confirmed: z.boolean(),
  }),
  guestNameSchema.extend({ kind: z.literal('suspend-guest'), teardownId: z.string() }),
  z.object({
    kind: z.literal('recover'),
    ticketId: z.string(),
    documentId: z.string(),
    epoch: z.int().optional(),
  }),
  z.object({ kind: z.literal('browser-pages') }),
  /** Asks whether the page may lead its guest to another resource of the same application. */
  z.object({
    kind: z.literal('authorize-resource'),
    ticketId: z.string(),
    url: z.string(),
    resourceId: z.string(),
  }),
]);

export type StandardWebRequest = z.infer<typeof standardWebRequestSchema>;

/** Names the port of one document. */
export const standardWebPortSchema = guestNameSchema;

export interface StandardWebDocumentMetadata {
  readonly title: string;
  readonly icon: string | null;
}

interface NoticeBase {
  readonly ticketId: string;
  readonly guestHandle: string;
  readonly guestGeneration: number;
  readonly documentGeneration: number;
  readonly deliveryNonce: string;
}

/** What the main process tells the page that shows a guest. */
export type StandardWebNotice = NoticeBase &
  (
    | { readonly type: 'suspend-request'; readonly teardownId: string }
    | {
        readonly type: 'document-changed';
        /** "committed": a new document. "ready": it has loaded. "gone": it crashed, and "recover" brings it back. "failed": open it anew. */
        readonly phase: 'committed' | 'ready' | 'gone' | 'failed';
        readonly previousDocumentGeneration: number;
        readonly previousDeliveryNonce: string;
        readonly guest: StandardWebGuest;
      }
    | { readonly type: 'business-url-changed'; readonly url: string }
    | { readonly type: 'metadata-changed'; readonly metadata: StandardWebDocumentMetadata }
    /** The user has clicked a link that opens another window. The page opens it as it opens its own links. */
    | { readonly type: 'open-requested'; readonly url: string }
    /** Another set of pages of the in-app browser is connected. Ask for "browser-pages" again. */
    | { readonly type: 'browser-pages-changed' }
    /** The ticket is no longer valid, for example because its link rule is gone. The page closes its tab. */
    | { readonly type: 'ticket-released' }
  );

/**
 * The window message that hands a business page its port. Window and sender are the page itself. `revoked` means that
 * the ports of this document no longer lead anywhere.
 */
export const STANDARD_WEB_GUEST_PORT = 'nuvikwork/standard-web/guest-port';
export interface StandardWebPortOffer {
  readonly type: typeof STANDARD_WEB_GUEST_PORT;
  readonly role: 'business' | 'container';
  readonly ticketId: string;
  readonly guestHandle: string;
  readonly guestGeneration: number;
  readonly documentGeneration: number;
  readonly deliveryNonce: string;
  readonly revoked?: true;
}

/** What a page's SDK asks of the native endpoint control. It resolves once the port's offer has been posted. */
export interface StandardWebPortRequest {
  readonly type: 'connect';
}

/** The tools that a business page offers to the agent, as its host component reports them after each change. */
export const standardWebToolsSchema = guestNameSchema.extend({
  tools: z
    .array(
      z.object({
        name: z.string().min(1),
        title: z.string().optional(),
        description: z.string().optional(),
        inputSchema: z.record(z.string(), z.unknown()),
      }),
    )
    .max(128),
});
export type StandardWebTools = z.infer<typeof standardWebToolsSchema>;

/** The agent calls a page's tool. The host component answers with the router's `answerTool`. */
export interface StandardWebToolCall extends StandardWebGuestName {
  readonly callId: string;
  readonly name: string;
  readonly arguments: Readonly<Record<string, unknown>>;
}

/** A tab of the in-app browser is about to close. The host component answers with `answerClose`. */
export interface StandardWebCloseQuestion {
  readonly callId: string;
  readonly ticketId: string;
  readonly tabId: string;
}

export const standardWebCloseAnswerSchema = z.object({
  callId: z.string(),
  decision: z.enum(['allowed', 'confirmed', 'cancelled']),
});
export type StandardWebCloseDecision = z.infer<typeof standardWebCloseAnswerSchema>['decision'];

export const standardWebToolAnswerSchema = z.object({
  callId: z.string(),
  /** A `CallToolResult`, or a message that says why the call failed. */
  result: z.record(z.string(), z.unknown()).optional(),
  error: z.string().optional(),
});

/** Follows the agent for a document, or stops doing so. `documentId` is the document's `deliveryNonce`. */
export const standardWebAgentObservationSchema = z.object({
  ticketId: z.string(),
  documentId: z.string(),
  subscriptionId: z.string(),
  isActive: z.boolean(),
});
export type StandardWebAgentObservation = z.infer<typeof standardWebAgentObservationSchema>;

export type StandardWebAgentEvent = { documentId: string; subscriptionId: string } & (
  | { type: 'events'; events: AgentEvent[] }
  | { type: 'end'; code: AgentEventErrorCode }
);
