import { isDeepStrictEqual } from 'node:util';
import { Emitter } from '#shared/async/emitter.ts';
import type { IndustryEdition } from '#shared/industry-editions/records.ts';
import type { ModulePhase } from '../client-config/adapter-registry.ts';

export interface EditionCatalog {
  status: ModulePhase;
  editions: IndustryEdition[];
}

interface PublishedCatalog extends EditionCatalog {
  profile?: { defaultIndustryCode: string; requestedAt: number };
}

export const emptyCatalog: EditionCatalog = { status: 'loading', editions: [] };

/** Holds the editions of the signed-in identity. Its listeners hear only of real changes. */
export class IndustryEditionCatalog {
  readonly #changed = new Emitter();
  #current: PublishedCatalog = emptyCatalog;

  readonly onChange = this.#changed.on;

  get current(): PublishedCatalog {
    return this.#current;
  }

  publish(catalog: PublishedCatalog): void {
    const compared = ({ status, profile, editions }: PublishedCatalog) => [
      status,
      profile,
      editions,
    ];
    if (isDeepStrictEqual(compared(catalog), compared(this.#current))) return;
    this.#current = catalog;
    this.#changed.emit();
  }
}
