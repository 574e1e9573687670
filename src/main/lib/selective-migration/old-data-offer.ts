import { Emitter } from '#shared/async/emitter.ts';

/** Knows whether the pages offer to move the data that all accounts of this computer once shared. */
class OldDataOffer {
  readonly #changed = new Emitter();
  #isOffered = false;

  readonly onChange = this.#changed.on;
  readonly get = (): boolean => this.#isOffered;

  set(isOffered: boolean): void {
    this.#isOffered = isOffered;
    this.#changed.emit();
  }
}

export const oldDataOffer = new OldDataOffer();
