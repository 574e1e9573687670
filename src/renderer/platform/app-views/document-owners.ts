import type { AgentEventSourceOptions } from '../embedded-apps/agent-events/bind-agent-event-source.ts';
import type { ConversationProduct } from './conversation-product.ts';
import type { ViewReferences } from './input-material.ts';
import type { ViewAnnotations } from './view-annotations.ts';
import type { ViewBinding, ViewContext, ViewRequest } from './view-binding.ts';

export type PrefillMode = 'if-empty' | 'append' | 'replace';
/** A piece of what a view adds to the message. */
export type AttachmentContent = Readonly<Record<string, unknown>> & { readonly type: string };

/** What the page offers to a document. A view gets only the functions that are there. */
export interface DocumentOwners extends ConversationProduct {
  isCurrent: (binding: ViewBinding) => boolean;
  /** Returns whether the document's registration still stands. */
  isDocumentCurrent?: (binding: ViewBinding) => boolean;
  captureBinding?: (binding: ViewBinding) => ViewBinding;
  /** Asks the main process whether the document's registration still stands. Throws if not. */
  validateDocumentBinding?: (binding: ViewBinding) => Promise<void>;
  /** Returns whether the view may do this now. */
  authorize: (
    operation: string,
    context: ViewContext & { isBackground: boolean },
  ) => boolean | Promise<boolean>;
  /** Follows the conversation that a binding names. */
  observation?: {
    /** Aborts when that conversation is left. */
    signal: (binding: ViewBinding) => AbortSignal;
    /** Throws if the user has chosen another page of material. */
    assertPageSelected?: (request: ViewRequest) => void;
  };
  pages?: {
    setVisibility: (isVisible: boolean, context: ViewContext) => Promise<void>;
    release: (binding: ViewBinding) => void;
  };
  authorizePageVisibility?: (binding: ViewBinding) => boolean;
  references?: ViewReferences;
  annotations?: ViewAnnotations;
  invokeCommand?: (
    call: { callId: string; operation: string; input: unknown },
    signal: AbortSignal,
  ) => Promise<unknown>;
  /** Calls a capability that only some applications have. */
  invokeCapability?: (call: CapabilityCall, signal: AbortSignal) => Promise<unknown>;
  /** Shows the title and the icon of the document in its tab. */
  present?: (presentation: unknown) => void;
  /** Shows controls above a view that shows a file. Returns false if they are invalid. */
  setFileHeader?: (state: Record<string, unknown>) => boolean;
  prefill?: (text: string, mode: PrefillMode, context: ViewContext) => Promise<void>;
  addAttachment?: (content: readonly AttachmentContent[], context: ViewContext) => Promise<void>;
  /** Returns whether the link was opened. */
  openLink?: (url: string, context: ViewContext) => Promise<boolean>;
  /** Lets the document follow the agent's work. */
  agentEvents?: AgentEventSourceOptions;
  /** Asks the user whether unsaved work may be lost. */
  confirmClose?: (binding: ViewBinding) => Promise<boolean>;
}

/** A document's request to a capability that the owner of its view serves. */
export interface CapabilityCall {
  readonly callId: string;
  readonly capability: string;
  readonly operation: string;
  readonly input: unknown;
  readonly timeoutMs?: number;
}
