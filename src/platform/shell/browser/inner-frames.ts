import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import type { EmbeddedFrame } from '../api.ts';
import {
  frameInputBinding,
  frameInputScript,
  frameInputWorld,
  repeatedInputScript,
} from '../page/frame-input.ts';
import { type CookieReport, FrameResponses, type PausedResponse } from './frame-responses.ts';
import { type BrowserEvent, type BrowserPipe, ignoreGone } from './pipe.ts';
import { removeUnrestrictedFeatures } from './unrestricted-features.ts';

interface FrameFacts {
  id: string;
  url: string;
  /** Differs for each document. */
  loaderId: string;
  parentId?: string;
}

interface ScriptContext {
  uniqueId: string;
  auxData: { frameId: string; isDefault: boolean };
}

interface FrameEvent {
  /** The new session of a frame that has its own process. */
  sessionId?: string;
  frame?: FrameFacts;
  frameId?: string;
  parentFrameId?: string;
  /** The scripts of a document, as the browser announces them. */
  context?: ScriptContext;
  reason?: string;
  /** The binding that a script has called, and what it was given. */
  name?: string;
  payload?: string;
}

/** The inner pages that we serve may not get round their content policy. System notifications would bear our name. */
const restrictInnerPages = `if (!origin.startsWith('https:')) {
  ${removeUnrestrictedFeatures}
  delete globalThis.Notification;
}`;

/** Follows which documents the frames inside a page show. Frames of other sites have their own sessions. */
export class InnerFrames {
  readonly #pipe: BrowserPipe;
  readonly #pageId: string;
  readonly #sessions = new Set<string>();
  readonly #documents = new Map<string, FrameFacts>();
  readonly #parents = new Map<string, string>();
  /** Where the scripts of each frame run. */
  readonly #contexts = new Map<string, { id: string; sessionId: string }>();
  readonly #navigated = new Emitter<{ previousUrl: string; url: string }>();

  readonly #input = new Emitter<string>();
  readonly responses: FrameResponses;

  /** Fires with a script that repeats in the page what a frame has no use for, such as a shortcut. */
  readonly onInput = this.#input.on;
  /** Fires when a frame shows another document than before. */
  readonly onNavigated = this.#navigated.on;

  constructor(pipe: BrowserPipe, page: { targetId: string }) {
    this.#pipe = pipe;
    this.#pageId = page.targetId;
    this.responses = new FrameResponses(pipe, (id) => this.#describe(id));
  }

  list(): EmbeddedFrame[] {
    return Array.from(this.#documents.keys(), (id) => this.#describe(id));
  }

  /** Follows the frames of this session, and those inside them. */
  async follow(sessionId: string): Promise<void> {
    this.#sessions.add(sessionId);
    const options = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
    const onlyFrames = { filter: [{ type: 'iframe' }] };
    await Promise.all([
      this.#pipe.send('Page.enable', {}, sessionId),
      this.#pipe.send('Target.setAutoAttach', { ...options, ...onlyFrames }, sessionId),
    ]);
  }

  receive({ method, params, sessionId = '' }: BrowserEvent): void {
    if (!this.#sessions.has(sessionId)) return;
    const { sessionId: inner = '', frame, frameId = '', reason, ...rest } = params as FrameEvent;
    switch (method) {
      case 'Target.attachedToTarget':
        void this.#join(inner).catch(ignoreGone);
        return;
      case 'Target.detachedFromTarget':
        this.#sessions.delete(inner);
        this.responses.unwatch(inner);
        return;
      case 'Page.frameNavigated':
        if (frame?.id === this.#pageId) this.#clear();
        else if (frame) this.#update(frame);
        return;
      case 'Page.frameAttached':
        this.#parents.set(frameId, rest.parentFrameId ?? '');
        return;
      case 'Page.frameDetached':
        // A frame that moves to another process stays the same frame.
        if (reason !== 'swap') this.#forget(frameId);
        return;
      case 'Runtime.executionContextCreated':
        if (rest.context?.auxData.isDefault) {
          const { uniqueId: id, auxData } = rest.context;
          this.#contexts.set(auxData.frameId, { id, sessionId });
        }
        return;
      case 'Fetch.requestPaused':
        this.responses.receive(sessionId, params as PausedResponse);
        return;
      case 'Network.responseReceivedExtraInfo':
        this.responses.receiveCookies(params as CookieReport);
        return;
      case 'Runtime.bindingCalled':
        if (rest.name === frameInputBinding) {
          this.#input.emit(repeatedInputScript(rest.payload ?? ''));
        }
        return;
      default:
    }
  }

  /** Follows a frame that has moved to a process of its own, and may already show its document. */
  async #join(sessionId: string): Promise<void> {
    // The frame loads nothing until the last command.
    await Promise.all([
      this.follow(sessionId),
      this.responses.watch(sessionId),
      this.#pipe.send(
        'Page.addScriptToEvaluateOnNewDocument',
        { source: restrictInnerPages, runImmediately: true },
        sessionId,
      ),
      // Without it the browser does not deliver the calls of a binding.
      this.#pipe.send('Runtime.enable', {}, sessionId),
      this.#pipe.send(
        'Runtime.addBinding',
        { name: frameInputBinding, executionContextName: frameInputWorld },
        sessionId,
      ),
      this.#pipe.send(
        'Page.addScriptToEvaluateOnNewDocument',
        { source: frameInputScript(), worldName: frameInputWorld, runImmediately: true },
        sessionId,
      ),
      this.#pipe.send('Runtime.runIfWaitingForDebugger', {}, sessionId),
    ]);
    const known = new Map(this.#documents);
    const { frameTree } = await this.#pipe.send<{ frameTree: { frame: FrameFacts } }>(
      'Page.getFrameTree',
      {},
      sessionId,
    );
    // A document that was reported meanwhile is newer.
    const { frame } = frameTree;
    if (this.#documents.get(frame.id) === known.get(frame.id)) this.#update(frame);
  }

  #describe(id: string): EmbeddedFrame {
    const parentId = this.#parents.get(id);
    const isInside = parentId !== undefined && parentId !== this.#pageId;
    const documents = this.#documents;
    return {
      id,
      get url() {
        return documents.get(id)?.url ?? '';
      },
      get isGone() {
        return !documents.has(id);
      },
      parent: isInside ? this.#describe(parentId) : null,
      evaluate: async (script) => {
        const context = this.#contexts.get(id);
        if (!context) throw new CodedError('FRAME_GONE', { details: { kind: 'shell' } });
        const options = { uniqueContextId: context.id };
        return this.#pipe.evaluate(script, context.sessionId, options);
      },
    };
  }

  #clear(): void {
    this.#documents.clear();
    this.#parents.clear();
    this.#contexts.clear();
  }

  #forget(id: string): void {
    for (const [child, parent] of this.#parents) if (parent === id) this.#forget(child);
    this.#documents.delete(id);
    this.#parents.delete(id);
    this.#contexts.delete(id);
  }

  #update(frame: FrameFacts): void {
    if (frame.parentId) this.#parents.set(frame.id, frame.parentId);
    const previous = this.#documents.get(frame.id);
    if (previous?.loaderId === frame.loaderId) return;
    this.#documents.set(frame.id, frame);
    if (previous) this.#navigated.emit({ previousUrl: previous.url, url: frame.url });
  }
}
