import { Emitter } from '#shared/async/emitter.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import {
  APP_VIEW_METHODS,
  APP_VIEW_READY,
  type AppViewCodeResult,
  type AppViewConversation,
  type AppViewDocument,
  type AppViewOpening,
  type AppViewPresentation,
} from '#shared/apps/views.ts';
import { MCP_APP_READY_MESSAGE } from '#shared/embedded-apps/mcp-app-frames.ts';
import { PAGE_CLIENT_NAMESPACE } from '#shared/embedded-apps/page-client.ts';
import { errorMessage } from '#shared/errors.ts';
import { canonicalJson, isRecord } from '#shared/json.ts';
import { readOwnFontRule } from '#renderer/platform/design/fonts/own-font.ts';
import type { SaveUpload } from '../composer/attach-files.ts';
import { draftInTask } from '../composer/draft.ts';
import type { ViewDrafts } from '../composer/view-references.ts';
import { ViewModelContextSource } from '../conversation/mcp-apps/model-context-store.ts';
import { answerPageClient } from '../conversation/mcp-apps/page-client-calls.ts';
import { confirm } from '../design/confirm.tsx';
import { isUserInFrame, latestClickReportMs } from '../design/frame-focus.ts';
import { firstReports } from '../embedded-apps/first-reports.ts';
import { isUserAction } from '../embedded-apps/user-action.ts';
import { t } from '../locale/t.ts';
import { createPageLogger } from '../logging/page-logger.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';
import { ViewerToolbarHost } from '../workbench/toolbar-host.ts';
import { createComposerInput } from './composer-input.ts';
import {
  createStandardAppConversationProduct,
  type ViewModelContext,
} from './conversation-product.ts';
import { classifyFailure, viewError } from './errors.ts';
import {
  migrateStandardAppMaterial,
  StandardAppDraftSessions,
  ViewReferences,
} from './input-material.ts';
import { StandardAppPortBroker } from './port-broker.ts';
import { ViewAnnotations } from './view-annotations.ts';
import type { ViewBinding } from './view-binding.ts';
import {
  type bindViewTitle,
  deriveDocumentPresentation,
  documentPresentationSchema,
} from './view-title.ts';

export interface ViewEnvironment {
  readonly theme: 'light' | 'dark';
  readonly locale: string;
}

/** "stopped" means that the application has ended the view. */
export type ViewState = 'loading' | 'ready' | 'stopped' | 'failed';

export interface ViewSessionOptions {
  readonly opening: AppViewOpening;
  readonly title: string;
  /** Opens what the view shows, if that is not open yet. */
  readonly prepare?: () => Promise<void>;
  readonly procedures: RpcApi['nkapp'];
  readonly drafts: ViewDrafts;
  readonly saveUpload: (subChatId: string) => SaveUpload;
  readonly showComposer: () => void;
  /** Shows the title and the icon of a document in its tab until the binding is disposed. */
  readonly bindTitle: () => ReturnType<typeof bindViewTitle>;
  /** Shows the toasts and alerts of a document until the returned function is called. */
  readonly showFeedback: (document: AppViewDocument, isVisible: () => boolean) => Dispose;
  /** Brings the view's tab to the front. */
  readonly reveal: () => void;
  readonly environment: ViewEnvironment;
}

interface OpenDocument {
  grant: AppViewDocument;
  readonly broker: StandardAppPortBroker;
  readonly stopPushes: Dispose;
  /** When the document got its port. */
  offeredAt?: number;
}

const loadTimeoutMs = 30_000;
const maxRetries = 2;
const retryDelayMs = 500;
const closeTimeoutMs = 10_000;
const headerTimeoutMs = 5000;
/** A document that reloads itself sooner would go on for ever. */
const shortestLifeMs = 2000;
/** Views listen to this name. Its payload says whether the user sees the conversation beside the view. */
const DOCK_EVENT = 'ui.agentDock.surfaceChange';

const log = createPageLogger('AppView');
const report = (error: unknown): void => log.warn('A view has failed', classifyFailure(error));
/** Where the browser runs outside the shell, as in tests, addresses are those of the page itself. */
const toPageAddress = (address: string): string => window.shell?.toPageAddress(address) ?? address;

/** A view of an application in its frame, from the opening of its tab until that closes. */
export class ViewSession {
  readonly frame = document.createElement('iframe');
  readonly #options: ViewSessionOptions;
  readonly #changes = new Emitter();
  readonly onChanged = this.#changes.on;
  /** The controls above a view that shows a file. */
  readonly fileHeader: ViewerToolbarHost | undefined;
  readonly #sessions = new StandardAppDraftSessions();
  readonly #stopListening = new AbortController();
  readonly #modelContext = new ViewModelContextSource();
  #opening: AppViewOpening;
  #conversation: AppViewConversation | undefined;
  #environment: ViewEnvironment;
  #state: ViewState = 'loading';
  #document: OpenDocument | undefined;
  /** Each load makes the earlier ones void. */
  #load = 0;
  #retries = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isVisible = false;
  #isConversationVisible: boolean | undefined;
  #isReleased = false;
  #revision = 0;
  /** Whether the user signs in to the application's own service. */
  #signIn: Promise<boolean> | undefined;

  constructor(options: ViewSessionOptions) {
    this.#options = options;
    this.#opening = options.opening;
    this.#conversation = options.opening.conversation;
    this.#environment = options.environment;
    this.fileHeader = options.prepare && new ViewerToolbarHost();
    this.frame.title = options.title;
    this.frame.setAttribute('sandbox', 'allow-scripts allow-same-origin allow-forms');
    this.frame.className = 'min-h-0 w-full flex-1 border-0';
    const { signal } = this.#stopListening;
    window.addEventListener('message', (event) => this.#receive(event), { signal });
    // The enclosing page shows the view's own background only if it has the same colour scheme.
    this.frame.addEventListener('load', () => this.#tellColorScheme(), { signal });
  }

  readonly getState = (): ViewState => this.#state;

  /** Returns whether the view shows this input. */
  hasInput(input: unknown): boolean {
    return canonicalJson([input]) === canonicalJson([this.#opening.input]);
  }

  /** Shows another input in the place of the present one. `prepareClose` has to come first. */
  async reopen(other: Pick<AppViewOpening, 'input' | 'viewInstanceId'>): Promise<void> {
    const grant = this.#document?.grant;
    this.#opening = { ...this.#opening, ...other };
    await this.#endDocument();
    if (!this.#isReleased) this.load();
    await this.#forget(grant);
  }

  /** Why the main process has refused to open the view. */
  failure: string | undefined;

  /** Loads the view, also again after a failure. */
  readonly load = (): void => {
    this.#retries = 0;
    this.#signIn = undefined;
    this.#begin();
  };

  /** Loads the view again at the user's wish, and asks first if that may lose their work. */
  readonly reload = async (): Promise<void> => {
    if (!(await this.canSuspend())) {
      const isConfirmed = await confirm({
        title: t('panel.view.reload.confirm', { name: this.#options.title }),
        text: t('panel.view.close.text'),
        action: t('panel.view.reload.action'),
        isDangerous: true,
      });
      if (!isConfirmed) return;
    }
    if (!this.#isReleased) this.load();
  };

  #begin(): void {
    this.#load += 1;
    const load = this.#load;
    this.failure = undefined;
    this.#setState('loading');
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#setState('failed'), loadTimeoutMs);
    this.#open(load).catch((error: unknown) => {
      report(error);
      if (load !== this.#load) return;
      this.failure = errorMessage(error);
      this.#setState('failed');
    });
  }

  /** Retries a few times, because right after a start the application may change while its view connects. */
  #failToConnect(load: number, error: unknown): void {
    report(error);
    if (load !== this.#load || this.#isReleased) return;
    if (this.#retries >= maxRetries) {
      this.#setState('failed');
      return;
    }
    this.#retries += 1;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#begin(), retryDelayMs);
  }

  async #open(load: number): Promise<void> {
    const { procedures, prepare } = this.#options;
    await this.#endDocument();
    await prepare?.();
    const fonts = await readOwnFontRule();
    const conversation = this.#conversation;
    const grant = await procedures.openView.mutate({
      input: undefined,
      ...this.#opening,
      conversation,
    });
    if (load !== this.#load || this.#isReleased) {
      const { documentId } = grant;
      await procedures.sendViewMessage.mutate({ documentId, message: { kind: 'release' } });
      return;
    }
    this.#document = this.#createDocument(grant, fonts);
    this.frame.src = toPageAddress(grant.address);
    // The user may have gone on to another conversation while the view was being registered.
    if (conversation !== this.#conversation) await this.#rebind();
  }

  #createDocument(grant: AppViewDocument, fonts: string): OpenDocument {
    const { procedures, drafts, saveUpload, showComposer, showFeedback } = this.#options;
    const { documentId } = grant;
    const load = this.#load;
    const isCurrent = (): boolean => this.#document === opened && !this.#isReleased;
    const title = this.#options.bindTitle();
    const header = this.fileHeader;
    const disconnectHeader = header?.connect(documentId);
    if (this.#conversation) this.#sessions.register(grant, sessionOf(this.#conversation));
    const references = new ViewReferences({
      drafts,
      sessions: this.#sessions,
      annotationBudget: () => broker.host.annotationBudget(),
      showSource: this.#options.reveal,
    });
    const broker: StandardAppPortBroker = new StandardAppPortBroker({
      grant,
      binding: toBinding(grant),
      hostContext: { ...this.#environment, platform: 'desktop', styles: { css: { fonts } } },
      ...(grant.authorization && {
        authorization: {
          registration: grant.authorization,
          confirm: ({ name }) => this.#confirmSignIn(name),
          fetchCode: ({ signal }) => this.#fetchCode(documentId, signal),
        },
      }),
      owners: createStandardAppConversationProduct(
        {
          captureBinding: () => toBinding(opened.grant),
          references,
          annotations: new ViewAnnotations({ drafts, references }),
          confirmClose: () => this.#confirmClose(),
          present: (value) => {
            const { data } = documentPresentationSchema.safeParse(value);
            const { theme } = this.#environment;
            const appOrigin = grant.origin;
            if (data) title.publish(deriveDocumentPresentation(data, { appOrigin, theme }));
          },
          ...(header && { setFileHeader: (state) => isCurrent() && header.setState(state) }),
          ...createComposerInput({
            drafts,
            references,
            showComposer,
            // A view without a conversation has no draft, and so gets this far with one only.
            saveUpload: (upload) => saveUpload(this.#conversation!.subChatId)(upload),
          }),
        },
        this.#offerContext(grant),
      ),
      // The main process checks the registration with each message.
      validate: async () => {
        if (!isCurrent()) throw new Error('The document has been replaced');
      },
      send: (message, _target, signal) =>
        procedures.sendViewMessage.mutate({ documentId, message }, { signal }),
      isCurrentDocument: isCurrent,
      isInteractive: () => this.#isInteractive(),
      releaseEndpoint: async () => {
        stopPushes();
        await procedures.sendViewMessage.mutate({ documentId, message: { kind: 'release' } });
      },
      record: (stage, startedAt) =>
        log.debug('Refreshing the binding of a view', { documentId, stage, startedAt }),
      report: firstReports(report),
      onReady: () => {
        clearTimeout(this.#timer);
        this.#setState('ready');
      },
      onRefused: (error) => this.#failToConnect(load, error),
      onClosed: () => {
        if (isCurrent()) this.#setState('stopped');
      },
    });
    // The application may speak as soon as it is connected.
    const subscription = procedures.viewPushes.subscribe(
      { documentId },
      { onData: (push) => broker.deliver(push), onError: report },
    );
    const stopFeedback = showFeedback(grant, () => this.#isVisible);
    const stopPushes = (): void => {
      subscription.unsubscribe();
      stopFeedback();
      title.dispose();
      disconnectHeader?.();
    };
    header?.registerActions({
      registrationId: documentId,
      async send({ operationId, ...action }) {
        const options = { timeout: headerTimeoutMs };
        await broker.host.request(APP_VIEW_METHODS.fileHeaderAction, action, options);
        const result = { operationId, documentKey: documentId, outcome: 'succeeded' };
        return { registrationId: documentId, result };
      },
    });
    const opened: OpenDocument = { grant, broker, stopPushes };
    return opened;
  }

  /** Lets a view tell the agent with the user's next message what the user sees there. */
  #offerContext({ appName: serverName }: AppViewDocument) {
    return {
      getProductToken: () => this.#conversation?.subChatId,
      session: { isCurrent: () => !this.#isReleased },
      procedures: {
        replaceModelContext: async ({ token, value }: { token: string; value: ViewModelContext }) =>
          this.#modelContext.tell(token, { ...value, serverName }),
        clearModelContext: async () => this.#modelContext.withdraw(),
      },
      report,
    };
  }

  /** Returns whether the user works in the view. */
  async #isInteractive(): Promise<boolean> {
    const isInUse = (): boolean =>
      this.#isVisible && isUserInFrame(this.frame) && document.activeElement === this.frame;
    // The view may react to a click before the page learns of it.
    if (this.#isVisible && !isInUse()) await untilFrameIs(isInUse);
    return isInUse();
  }

  #receive(event: MessageEvent<unknown>): void {
    const { source, data } = event;
    const enclosing = this.frame.contentWindow;
    if (!enclosing || !source || !isRecord(data)) return;
    // The view itself stands in the enclosing page, and posts to the window. Browsers throw if it is not there yet.
    const view = enclosing.length > 0 ? enclosing[0] : undefined;
    if (view && source === view && data.type === APP_VIEW_READY) {
      const load = this.#load;
      this.#offerPort(view).catch((error: unknown) => this.#failToConnect(load, error));
    }
    // An ordinary browser first asks the user whether the view may run.
    const isAsking = source === enclosing && data.type === MCP_APP_READY_MESSAGE;
    if (isAsking && this.#state === 'loading') this.#setState('ready');
    if (source === enclosing && data.namespace === PAGE_CLIENT_NAMESPACE) {
      void answerPageClient(data, {
        subChatId: this.#conversation?.subChatId,
        isUserAction: this.#isVisible && isUserAction(event, this.frame),
        answer: (message) => enclosing.postMessage(message, this.#enclosingOrigin()),
      });
    }
  }

  async #offerPort(view: Window): Promise<void> {
    const opened = this.#document;
    if (!opened) return;
    if (opened.offeredAt === undefined) {
      opened.offeredAt = performance.now();
      await opened.broker.offer(view, opened.grant.origin, toPageAddress);
      return;
    }
    // The view has reloaded itself. Each document needs a registration of its own, and the earlier one has gone.
    opened.broker.host.release(false).catch(report);
    if (performance.now() - opened.offeredAt > shortestLifeMs) this.load();
    else await this.#endDocument().finally(() => this.#setState('failed'));
  }

  #enclosingOrigin(): string {
    return new URL(this.frame.src, window.location.href).origin;
  }

  #tellColorScheme(): void {
    const message = { theme: { 'color-scheme': this.#environment.theme } };
    if (this.frame.src) this.frame.contentWindow?.postMessage(message, this.#enclosingOrigin());
  }

  setEnvironment(environment: ViewEnvironment): void {
    const { theme, locale } = this.#environment;
    if (theme === environment.theme && locale === environment.locale) return;
    this.#environment = environment;
    this.#tellColorScheme();
    this.#document?.broker.host.updateHostContext({ ...environment }).catch(report);
  }

  /** Lets the view do what it may do only while the user sees it. */
  setVisible(isVisible: boolean): void {
    this.#isVisible = isVisible;
    this.#document?.broker.setInputPageVisibility(isVisible).catch(report);
  }

  /** Tells the view when the conversation beside it is hidden or shown again. */
  setConversationVisible(isVisible: boolean): void {
    const before = this.#isConversationVisible;
    this.#isConversationVisible = isVisible;
    if (before === undefined || before === isVisible) return;
    this.#document?.broker.tellEvent(DOCK_EVENT, { isVisible }).catch(report);
  }

  /** Returns whether the user works in the view. */
  get presentation(): AppViewPresentation {
    const isFocused = document.hasFocus() && document.activeElement === this.frame;
    this.#revision += 1;
    return {
      active: this.#isVisible && isFocused,
      visible: this.#isVisible,
      revision: this.#revision,
    };
  }

  /** Moves the view to another conversation. The document stays as it is. */
  setConversation(conversation: AppViewConversation | undefined): void {
    if (conversation?.subChatId === this.#conversation?.subChatId) return;
    this.#conversation = conversation;
    this.#modelContext.moveTo(conversation?.subChatId);
    this.#rebind().catch(report);
  }

  async #rebind(): Promise<void> {
    const opened = this.#document;
    if (!opened) return;
    const conversation = this.#conversation;
    const { documentId } = opened.grant;
    const { procedures, drafts } = this.#options;
    const grant = await procedures.rebindView.mutate({ documentId, conversation });
    const isCurrent = (): boolean =>
      this.#document === opened && conversation === this.#conversation;
    if (!isCurrent()) return;
    const previous = toBinding(opened.grant);
    opened.grant = grant;
    const migrate = (): Promise<void> =>
      migrateStandardAppMaterial(
        { drafts, sessions: this.#sessions },
        {
          previous,
          next: toBinding(grant),
          isCurrent,
          draft: conversation && sessionOf(conversation),
        },
      );
    // A document that has no port yet begins with the new conversation.
    if (opened.broker.host.initialized) await opened.broker.rebind(grant, migrate);
    else this.load();
  }

  /** Asks the view, and if necessary the user, whether the tab may close. */
  async prepareClose(): Promise<boolean> {
    const opened = this.#document;
    if (!opened || this.#state !== 'ready') return true;
    const { broker } = opened;
    const decision = await broker.host.prepareCloseDecision();
    if (decision === 'cancelled') return false;
    const { bindingId } = broker;
    if (!broker.preparesClose || !bindingId) return true;
    const request = {
      operationId: crypto.randomUUID(),
      reason: 'user-close',
      deadlineAt: Date.now() + closeTimeoutMs,
    } as const;
    const run = async (phase: 'prepare' | 'commit' | 'cancel'): Promise<string | undefined> => {
      try {
        return (await broker.closeView({ ...request, phase }, bindingId)).outcome;
      } catch (error) {
        report(error);
        return undefined;
      }
    };
    const isPrepared = (await run('prepare')) === 'prepared';
    if (!isPrepared && decision !== 'confirmed' && !(await this.#confirmClose())) {
      await run('cancel');
      return false;
    }
    if (isPrepared) await run('commit');
    return true;
  }

  #confirmClose(): Promise<boolean> {
    const { title } = this.#options;
    return confirm({
      title: t('panel.view.close', { name: title }),
      text: t('panel.view.close.text'),
      action: t('panel.view.close.action'),
      isDangerous: true,
    });
  }

  /** Asks once for each load of the view. Throws unless the user agrees. */
  async #confirmSignIn(name: string): Promise<void> {
    if (!this.#signIn && !this.#isVisible) {
      throw viewError('PERMISSION_DENIED', 'The view may not do this while nobody sees it');
    }
    this.#signIn ??= confirm({
      title: t('nkapps.signIn', { name }),
      text: t('nkapps.signIn.text'),
      action: t('nkapps.signIn.action'),
      isUnexpected: true,
    });
    if (await this.#signIn) return;
    throw viewError('PERMISSION_DENIED', 'The user does not want to sign in');
  }

  async #fetchCode(documentId: string, signal: AbortSignal): Promise<string> {
    const { procedures } = this.#options;
    const requestId = crypto.randomUUID();
    const send = (kind: 'authorization-code' | 'authorization-code-cancel') =>
      procedures.sendViewMessage.mutate({ documentId, message: { kind, requestId } });
    const cancel = (): void => void send('authorization-code-cancel').catch(report);
    signal.addEventListener('abort', cancel);
    try {
      const reply = await send('authorization-code');
      const result = reply.ok && (reply.value as AppViewCodeResult);
      if (result && result.ok) return result.code;
    } finally {
      signal.removeEventListener('abort', cancel);
    }
    throw viewError('TARGET_INVALID', 'The platform has issued no code');
  }

  /** Returns whether the view can be unloaded without a loss. */
  canSuspend(): Promise<boolean> {
    const host = this.#document?.broker.host;
    return this.#state === 'ready' && host ? host.canSuspend() : Promise.resolve(true);
  }

  /** Ends the view. With `isClosed`, its application forgets it too. */
  async release(isClosed: boolean): Promise<void> {
    if (this.#isReleased) return;
    this.#isReleased = true;
    const grant = this.#document?.grant;
    clearTimeout(this.#timer);
    this.#stopListening.abort();
    // The view may still save something, so its frame goes last.
    await this.#endDocument();
    this.frame.remove();
    if (isClosed) await this.#forget(grant);
  }

  /** Has the application forget a view that is closed. */
  async #forget(grant: AppViewDocument | undefined): Promise<void> {
    if (!grant) return;
    const { appId, viewInstanceId } = grant;
    await this.#options.procedures.closeView.mutate({ appId, viewInstanceId });
  }

  async #endDocument(): Promise<void> {
    const opened = this.#document;
    this.#document = undefined;
    if (!opened) return;
    opened.stopPushes();
    // What the main process still holds ends with the page.
    await opened.broker.close().catch(() => undefined);
  }

  #setState(state: ViewState): void {
    if (state !== 'loading') clearTimeout(this.#timer);
    if (this.#state === state) return;
    this.#state = state;
    this.#changes.emit();
  }
}

/** Waits until the page has learned of a click that makes the test succeed, or until none can come any more. */
function untilFrameIs(isInUse: () => boolean): Promise<void> {
  return new Promise((resolve) => {
    const types = ['framepointerdown', 'blur'];
    const end = (): void => {
      clearTimeout(timer);
      for (const type of types) window.removeEventListener(type, follow);
      resolve();
    };
    const follow = (): void => {
      if (isInUse()) end();
    };
    const timer = setTimeout(end, latestClickReportMs);
    for (const type of types) window.addEventListener(type, follow);
  });
}

function toBinding({ appId, viewId, documentId, conversation, origin }: AppViewDocument) {
  return {
    appId,
    viewId,
    documentId,
    origin,
    materialViewKey: `${appId}/${viewId}`,
    ...(conversation && { chatId: conversation.chatId, subChatId: conversation.subChatId }),
  } satisfies ViewBinding;
}

function sessionOf({ chatId, subChatId }: AppViewConversation) {
  return { sessionKey: draftInTask(chatId, subChatId), scope: { chatId, subChatId } };
}
