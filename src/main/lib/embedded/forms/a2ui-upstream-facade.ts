import type { A2uiUpstreamService } from './a2ui-upstream-service.ts';

type Arguments<Method extends keyof A2uiUpstreamService> = Parameters<A2uiUpstreamService[Method]>;

/** Loads the service, and with it the library that checks forms, with the first form. */
export class A2uiUpstreamFacade {
  readonly #load: () => Promise<A2uiUpstreamService>;
  #service: Promise<A2uiUpstreamService> | undefined;

  constructor(load: () => Promise<A2uiUpstreamService>) {
    this.#load = load;
  }

  async preparePresentationForToolOutput(...call: Arguments<'preparePresentationForToolOutput'>) {
    return (await this.#get()).preparePresentationForToolOutput(...call);
  }

  async preparePresentation(...call: Arguments<'preparePresentation'>) {
    return (await this.#get()).preparePresentation(...call);
  }

  async getPresentationJournal(...call: Arguments<'getPresentationJournal'>) {
    return (await this.#get()).getPresentationJournal(...call);
  }

  async saveDraft(...call: Arguments<'saveDraft'>) {
    return (await this.#get()).saveDraft(...call);
  }

  async callAction(...call: Arguments<'callAction'>) {
    return (await this.#get()).callAction(...call);
  }

  async getActionOperation(...call: Arguments<'getActionOperation'>) {
    return (await this.#get()).getActionOperation(...call);
  }

  async verifyActions(...call: Arguments<'verifyActions'>) {
    return (await this.#get()).verifyActions(...call);
  }

  async persistSession(...call: Arguments<'persistSession'>) {
    (await this.#service)?.persistSession(...call);
  }

  async dispose(...call: Arguments<'dispose'>) {
    (await this.#service)?.dispose(...call);
  }

  async disposeServer(...call: Arguments<'disposeServer'>) {
    (await this.#service)?.disposeServer(...call);
  }

  #get(): Promise<A2uiUpstreamService> {
    return (this.#service ??= this.#load());
  }
}
