import type { ReactComponentImplementation } from '@a2ui/react/v0_9';
import {
  type A2uiClientAction,
  type A2uiClientDataModel,
  type A2uiMessage,
  Catalog,
  createFunctionImplementation,
  MessageProcessor,
  type SurfaceModel,
} from '@a2ui/web_core/v0_9';
import {
  createBasicCatalogFunctions,
  OpenUrlApi,
  RegexApi,
} from '@a2ui/web_core/v0_9/basic_catalog';
import { RE2JS } from 're2js';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { FormDraft, FormOperation, ShownForm } from '#shared/embedded-apps/forms.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { openViewLink } from '../mcp-apps/page-client-calls.ts';
import { formFields } from './form-fields.tsx';
import { formLayout } from './form-layout.tsx';

const log = createPageLogger('Forms');

const catalogId = 'https://a2ui.org/specification/v0_9/catalogs/basic/catalog.json';
const saveDelayMs = 300;
const askDelayMs = 1000;
/** A form of more components would stop the whole window while it is drawn. */
const maxComponents = 5000;

type Surface = SurfaceModel<ReactComponentImplementation>;
type Forms = Omit<RpcApi['forms'], 'interaction'>;

export interface FormView {
  /** Null if the tool call has no form that may be shown, and undefined while it loads. */
  readonly form?: ShownForm | null;
  readonly surfaces: readonly Surface[];
  /** True while the application carries out an action. */
  readonly isBusy: boolean;
  /** True if the application has described the form in a way that cannot be shown. */
  readonly isBroken: boolean;
  /** True if the last entries could not be stored. */
  readonly isUnsaved: boolean;
  readonly outcome?: FormOperation;
}

/** Holds a form of the conversation with what the user has entered, and stores it. */
export class OpenForm {
  readonly #forms: Forms;
  readonly #key: { subChatId: string; toolCallId: string };
  readonly #changed = new Emitter();
  #view: FormView = { surfaces: [], isBusy: false, isBroken: false, isUnsaved: false };
  #messages = '';
  #revision = 0;
  #patches: FormDraft[] = [];
  #saving: Promise<void> = Promise.resolve();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isSecret = false;
  #isPressed = false;

  readonly subscribe = this.#changed.on;

  constructor(forms: Forms, key: { subChatId: string; toolCallId: string }) {
    this.#forms = forms;
    this.#key = key;
  }

  readonly getView = (): FormView => this.#view;

  async load(): Promise<void> {
    const form = await this.#forms.read.query(this.#key);
    if (!form) {
      this.#update({ form });
      return;
    }
    const { draftRevision, operations } = form.presentationState;
    this.#revision = draftRevision;
    const running = operations.find(({ status }) => status === 'pending');
    if (running && !this.#view.isBusy) void this.#follow(running);
    const messages = JSON.stringify(form.presentationMessages);
    const isNew = messages !== this.#messages;
    this.#messages = messages;
    try {
      this.#update({ form, ...(isNew && { surfaces: this.#build(form), isBroken: false }) });
    } catch (error) {
      log.warn('Failed to show a form', { error: errorMessage(error) });
      this.#update({ form, isBroken: true });
    }
  }

  readonly setInteraction = (interaction: ShownForm['interaction']): void => {
    if (this.#view.form) this.#update({ form: { ...this.#view.form, interaction } });
  };

  readonly editSecretly = (edit: () => void): void => {
    this.#isSecret = true;
    try {
      edit();
    } finally {
      this.#isSecret = false;
    }
  };

  readonly press = (action: () => void): void => {
    this.#isPressed = true;
    try {
      action();
    } finally {
      this.#isPressed = false;
    }
  };

  /** Lets the user go on after an action whose answer was lost. */
  async verifyActions(): Promise<void> {
    await this.#forms.verifyActions.mutate(this.#key);
    await this.load();
  }

  /** Stores what has been entered. Resolves when it is stored, or has failed. */
  flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#saving = this.#saving.then(() => this.#save());
    return this.#saving;
  }

  async #save(): Promise<void> {
    const patches = this.#patches;
    if (patches.length === 0) return;
    this.#patches = [];
    const save = async (): Promise<void> => {
      const change = { ...this.#key, expectedRevision: this.#revision, patches };
      this.#revision = (await this.#forms.saveDraft.mutate(change)).revision;
    };
    try {
      // Another window may have stored something in the meantime.
      await save().catch(async () => {
        const form = await this.#forms.read.query(this.#key);
        this.#revision = form?.presentationState.draftRevision ?? 0;
        await save();
      });
      this.#update({ isUnsaved: false });
    } catch {
      this.#patches = [...patches, ...this.#patches];
      this.#update({ isUnsaved: true });
    }
  }

  async #act(
    { surfaceId, sourceComponentId, name, context }: A2uiClientAction,
    dataModel: A2uiClientDataModel | undefined,
  ): Promise<void> {
    if (this.#view.isBusy) return;
    const requestId = crypto.randomUUID();
    const pressed = { requestId, surfaceId, sourceComponentId, name, context };
    // Both refer to the form's data, which the user goes on changing.
    const action = structuredClone({ ...pressed, ...(dataModel && { dataModel }) });
    await this.#whileBusy(async () => {
      await this.flush();
      return this.#forms.callAction.mutate({ ...this.#key, action });
    });
  }

  /** Waits for an action that was running when the page was loaded. */
  #follow({ requestId }: FormOperation): Promise<void> {
    return this.#whileBusy(async () => {
      for (;;) {
        await delay(askDelayMs);
        const request = { ...this.#key, requestId };
        const operation = await this.#forms.getActionOperation.query(request);
        if (operation?.status !== 'pending') return operation ?? undefined;
      }
    });
  }

  async #whileBusy(work: () => Promise<FormOperation | undefined>): Promise<void> {
    this.#update({ isBusy: true, outcome: undefined });
    try {
      this.#update({ outcome: await work() });
      await this.load();
    } catch (error) {
      showErrorToast(error);
    } finally {
      this.#update({ isBusy: false });
      // Nothing can be stored while an action runs.
      if (this.#patches.length > 0) void this.flush();
    }
  }

  #build({ presentationMessages, presentationState }: ShownForm): Surface[] {
    const processor: MessageProcessor<ReactComponentImplementation> =
      new MessageProcessor<ReactComponentImplementation>([this.#createCatalog()], (action) =>
        this.#act(action, processor.getClientDataModel()),
      );
    // The surfaces change the data that they are given.
    const messages = structuredClone(presentationMessages) as unknown as A2uiMessage[];
    for (const message of messages) {
      if ('createSurface' in message) {
        const { surfaceId } = message.createSurface;
        if (processor.model.getSurface(surfaceId)) processor.model.deleteSurface(surfaceId);
      }
      processor.processMessages([message]);
    }
    for (const { surfaceId, path, value } of presentationState.drafts) {
      try {
        processor.model.getSurface(surfaceId)?.dataModel.set(path, structuredClone(value));
      } catch (error) {
        log.warn('A draft no longer fits its form', { path, error: errorMessage(error) });
      }
    }
    const surfaces = Array.from(processor.model.surfacesMap.values());
    surfaces.forEach(assertDrawable);
    for (const surface of surfaces) this.#followEdits(surface);
    return surfaces;
  }

  #followEdits({ id: surfaceId, dataModel }: Surface): void {
    const set = dataModel.set.bind(dataModel);
    dataModel.set = (path, value: unknown) => {
      set(path, value);
      if (!this.#isSecret) this.#keep({ surfaceId, path, value: structuredClone(value) });
      return dataModel;
    };
  }

  #keep(patch: FormDraft): void {
    const isSame = ({ surfaceId, path }: FormDraft): boolean =>
      surfaceId === patch.surfaceId && path === patch.path;
    this.#patches = [...this.#patches.filter((other) => !isSame(other)), patch];
    this.#timer ??= setTimeout(() => void this.flush(), saveDelayMs);
  }

  #createCatalog(): Catalog<ReactComponentImplementation> {
    const functions = createBasicCatalogFunctions({ locale: document.documentElement.lang });
    const ours = [
      createFunctionImplementation(OpenUrlApi, ({ url }) => {
        // An expression can call this at any time.
        void openViewLink(url, this.#isPressed);
      }),
      createFunctionImplementation(RegexApi, ({ pattern, value }) =>
        matchesPattern(pattern, value),
      ),
    ];
    const names = ours.map(({ name }) => name);
    return new Catalog(
      catalogId,
      [...formLayout, ...formFields],
      [...functions.filter(({ name }) => !names.includes(name)), ...ours],
    );
  }

  #update(change: Partial<FormView>): void {
    this.#view = { ...this.#view, ...change };
    this.#changed.emit();
  }
}

/**
 * Tests a value without backtracking, because a slow pattern would stop the whole window. What cannot be tested in this way,
 * such as a lookahead, is left to the application.
 */
function matchesPattern(pattern: string, value: string): boolean {
  try {
    return RE2JS.compile(RE2JS.translateRegExp(pattern)).matcher(value).find();
  } catch {
    return true;
  }
}

/** Throws if the surface has too many components. A few can stand for very many, because each can be used repeatedly. */
function assertDrawable({ componentsModel, dataModel }: Surface): void {
  let count = 0;
  const visit = (id: string, path: string, parents: readonly string[]): void => {
    const place = `${id} ${path}`;
    const component = componentsModel.get(id);
    // A component within itself is not drawn.
    if (!component || parents.includes(place)) return;
    count += 1;
    if (count > maxComponents) throw new Error('The form has too many components');
    for (const child of listChildren(component.properties)) {
      if (typeof child === 'string') visit(child, path, [...parents, place]);
      else {
        const listPath = child.path.startsWith('/') ? child.path : `${path}/${child.path}`;
        const items: unknown = dataModel.get(listPath);
        for (const index of Array.isArray(items) ? items.keys() : []) {
          visit(child.componentId, `${listPath}/${index}`, [...parents, place]);
        }
      }
    }
  };
  visit('root', '', []);
}

/** A template is drawn once for each item of the list at its path. */
type Child = string | { componentId: string; path: string };

function listChildren({
  child,
  children,
  trigger,
  content,
  tabs,
}: Record<string, unknown>): Child[] {
  const ofTabs = Array.isArray(tabs) ? tabs.map((tab) => isRecord(tab) && tab.child) : [];
  return [child, children, trigger, content, ...ofTabs]
    .flat()
    .filter((value): value is Child => typeof value === 'string' || isRecord(value));
}
