import { randomUUID } from 'node:crypto';
import type { Sender } from '#platform/shell/api.ts';
import type { LegacyReadyRequest } from '#shared/data-import/selective-requests.ts';
import { CodedError } from '#shared/errors.ts';
import { getSelectiveEnvironmentContext } from './selective-environment.ts';

interface ReadinessDeps {
  /** Throws if there is nothing to confirm. */
  assertAvailable: () => void;
  confirm: () => void;
}

/** Confirms a start on migrated data once both the services and the page work. */
export class SelectiveLegacyReadiness {
  readonly #deps: ReadinessDeps;
  #businessReady = false;
  #renderer: { document: string; challenge: string; acknowledged: boolean } | undefined;
  #confirmed = false;

  constructor(deps: ReadinessDeps) {
    this.#deps = deps;
  }

  /** Returns the text with which this document acknowledges that it works. */
  begin(document: string): string {
    this.#deps.assertAvailable();
    if (this.#renderer?.document !== document) {
      this.#renderer = { document, challenge: randomUUID(), acknowledged: false };
    }
    return this.#renderer.challenge;
  }

  acknowledge(document: string, challenge: string): void {
    this.#deps.assertAvailable();
    const renderer = this.#renderer;
    if (renderer?.document !== document || renderer.challenge !== challenge) {
      throw new CodedError('SELECTIVE_STARTUP_DOCUMENT_STALE');
    }
    renderer.acknowledged = true;
    this.#confirmWhenReady();
  }

  markBusinessReady(): void {
    this.#businessReady = true;
    this.#confirmWhenReady();
  }

  /** Forgets a page that has gone away. */
  invalidateDocument(): void {
    this.#renderer = undefined;
  }

  #confirmWhenReady(): void {
    if (this.#confirmed || !this.#businessReady || !this.#renderer?.acknowledged) return;
    this.#deps.assertAvailable();
    this.#deps.confirm();
    this.#confirmed = true;
  }
}

let current: SelectiveLegacyReadiness | undefined;

/** Returns null unless this launch runs in the environment of a finished migration. */
export function getLegacyReadiness(): SelectiveLegacyReadiness | null {
  const context = getSelectiveEnvironmentContext();
  const active = context?.store.readActiveEnvironment();
  if (!context || !active) return null;
  current ??= new SelectiveLegacyReadiness({
    // The environment is fixed for the life of the process.
    assertAvailable() {},
    confirm: () => context.store.confirmIsolatedReady(active.jobId),
  });
  return current;
}

/** Returns the challenge that the page acknowledges, or null if nobody waits for it. */
export function answerLegacyReadiness(
  { documentId, page }: Pick<Sender, 'documentId' | 'page'>,
  request: LegacyReadyRequest,
): { challenge: string } | null {
  const readiness = getLegacyReadiness();
  if (!readiness) return null;
  if (request.kind === 'begin') {
    page.onUnloaded(() => readiness.invalidateDocument());
    return { challenge: readiness.begin(documentId) };
  }
  readiness.acknowledge(documentId, request.challenge);
  return null;
}
