import {
  type CloseDecision,
  StandardAppDocumentHost,
} from '#renderer/platform/app-views/document-host.ts';
import type { DocumentOwners } from '#renderer/platform/app-views/document-owners.ts';
import type { ViewBinding } from '#renderer/platform/app-views/view-binding.ts';
import type { AgentEventObserver } from '#renderer/platform/embedded-apps/agent-events/bind-agent-event-source.ts';
import {
  attachRegisteredDocument,
  type DocumentEndpoint,
} from '#renderer/platform/embedded-apps/attach-document.ts';
import type { HostContext } from '#renderer/platform/embedded-apps/host-context/host-context.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import {
  BEFORE_CLOSE_METHOD,
  getBeforeCloseExtension,
} from '#shared/embedded-apps/before-close.ts';
import { isAppError } from '#shared/embedded-apps/errors.ts';
import { extensionCodec } from '#shared/embedded-apps/extension-definition.ts';
import { errorMessage } from '#shared/errors.ts';
import type {
  StandardWebGuest,
  StandardWebGuestName,
  StandardWebToolCall,
  StandardWebTools,
} from '#shared/standard-web/opening.ts';
import { GuestPort } from './guest-port.ts';

/** "sdk_request": the document may connect. "sdk_initialize": it does. */
export type DocumentPhase = 'sdk_request' | 'sdk_initialize' | 'ready';

interface Options {
  readonly procedures: RpcApi['standardWeb'];
  readonly ticketId: string;
  readonly appId: string;
  readonly guest: StandardWebGuest;
  readonly conversation: { readonly chatId: string; readonly subChatId: string };
  readonly hostContext: HostContext;
  readonly owners: Omit<DocumentOwners, 'isCurrent'>;
  /** Follows the agent for a subscription of the document. */
  readonly observeAgent: (
    subscription: { ticketId: string; documentId: string; subscriptionId: string },
    observer: AgentEventObserver,
  ) => Promise<Dispose>;
  readonly onPhase: (phase: DocumentPhase) => void;
  readonly report: (error: unknown) => void;
}

interface Bridge {
  readonly host: StandardAppDocumentHost;
  readonly onClosing: (listener: () => void) => Dispose;
}

const toolCallTimeoutMs = 60_000;

/** Connects the document that a guest shows, if it asks for that. A page without the SDK costs nothing here. */
export class GuestDocument {
  readonly guest: StandardWebGuest;
  readonly #options: Options;
  readonly #name: StandardWebGuestName;
  readonly #port: GuestPort;
  readonly #endpoint: DocumentEndpoint<Bridge>;
  #isClosed = false;

  constructor(options: Options) {
    const { guest, ticketId, procedures, onPhase, report } = options;
    const { handle, generation, documentGeneration } = guest;
    this.guest = guest;
    this.#options = options;
    this.#name = { ticketId, handle, generation, documentGeneration };
    const { origin } = new URL(guest.documentUrl);
    this.#endpoint = {
      isActive: () => !this.#isClosed,
      registration: undefined,
      attachment: undefined,
      appOrigin: origin,
      createBridge: () => this.#createBridge(origin),
      connect: ({ host }) => void host.connect(this.#port.openTransport()).catch(report),
      onDetached: () => this.#port.close(),
    };
    this.#port = new GuestPort({
      procedures,
      name: this.#name,
      report,
      onOpened: () => {
        onPhase('sdk_initialize');
        this.#endpoint.registration = { origin, documentNonce: guest.deliveryNonce };
        attachRegisteredDocument(this.#endpoint);
      },
    });
    onPhase('sdk_request');
    procedures.request.mutate({ kind: 'connect', ...this.#name }).catch((error: unknown) => {
      // Another document has taken its place by now.
      if (!this.#isClosed) report(error);
    });
  }

  /** The host of the connected document. */
  get host(): StandardAppDocumentHost | undefined {
    const host = this.#endpoint.attachment?.bridge.host;
    return host?.initialized && host.isLocallyCurrent() ? host : undefined;
  }

  prepareCloseDecision(): Promise<CloseDecision> {
    return this.host?.prepareCloseDecision() ?? Promise.resolve('allowed');
  }

  async callTool(call: StandardWebToolCall): Promise<void> {
    const { callId } = call;
    const { answerTool } = this.#options.procedures;
    try {
      if (!this.host) throw new Error('The page is not connected');
      const params = { name: call.name, arguments: call.arguments };
      const options = { timeout: toolCallTimeoutMs };
      const result = await this.host.connection.request('tools/call', params, options);
      await answerTool.mutate({ callId, result: result as Record<string, unknown> });
    } catch (error) {
      await answerTool.mutate({ callId, error: errorMessage(error) });
    }
  }

  updateHostContext(change: HostContext): void {
    // A document that is just closing needs no news.
    this.#endpoint.attachment?.bridge.host.updateHostContext(change).catch(() => undefined);
  }

  /** Ends the connection. With `teardown`, the document is told first. */
  async close(teardown: boolean): Promise<void> {
    if (this.#isClosed) return;
    this.#isClosed = true;
    const { attachment } = this.#endpoint;
    try {
      await attachment?.bridge.host.release(teardown);
    } catch (error) {
      this.#options.report(error);
    } finally {
      this.#port.close();
    }
  }

  #createBridge(origin: string): Bridge {
    const { guest, ticketId, appId, conversation, hostContext, owners } = this.#options;
    const { observeAgent, report, onPhase } = this.#options;
    const documentId = guest.deliveryNonce;
    const binding: ViewBinding = {
      appId,
      viewId: 'page',
      documentId,
      origin,
      materialViewKey: `${appId}/page`,
      ...conversation,
    };
    const host = new StandardAppDocumentHost({
      binding,
      hostContext,
      owners: {
        ...owners,
        isCurrent: () => !this.#isClosed,
        agentEvents: {
          observe: (subscriptionId, observer) =>
            observeAgent({ ticketId, documentId, subscriptionId }, observer),
          report,
        },
      },
      beforeClose: {
        method: BEFORE_CLOSE_METHOD,
        codec: extensionCodec(getBeforeCloseExtension().methods.check!),
      },
      report,
      onReady: () => {
        onPhase('ready');
        void this.#reportTools(host);
      },
    });
    const { connection } = host;
    connection.setNotificationHandler('notifications/tools/list_changed', () =>
      this.#reportTools(host),
    );
    return {
      host,
      onClosing(listener) {
        connection.addClosing(listener);
        return () => connection.removeClosing(listener);
      },
    };
  }

  /** Tells the main process which tools the agent may call. */
  async #reportTools(host: StandardAppDocumentHost): Promise<void> {
    const { procedures, report } = this.#options;
    try {
      if (!host.connection.getPeerCapabilities()?.tools) return;
      const { tools } = (await host.connection.request('tools/list')) as {
        tools: StandardWebTools['tools'];
      };
      if (!this.#isClosed) await procedures.tools.mutate({ ...this.#name, tools });
    } catch (error) {
      // The notification that has overtaken this list asks for the next one.
      if (!this.#isClosed && !isAppError(error, 'ToolListChangedError')) report(error);
    }
  }
}
