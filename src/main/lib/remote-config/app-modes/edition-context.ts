import * as z from 'zod';
import { identifierSchema } from '#shared/industry-editions/records.ts';
import { IndustryEditionError } from './account-api.ts';

const contextSchema = z.strictObject({
  identity: z.enum(['personal', 'organization']),
  identityKey: identifierSchema,
  client: z.enum(['desktop', 'web', 'mobile']),
  locale: z.string().optional(),
  industry: z
    .strictObject({ industryCode: identifierSchema, identityTypeId: identifierSchema })
    .optional(),
});

export type ClientContext = z.infer<typeof contextSchema>;
type StoredContext = ReturnType<typeof readContext>;

/** From the widest to the narrowest. A change of one level also changes those after it. */
const levels = ['identity', 'locale', 'scope'] as const;
type Level = (typeof levels)[number];

/** Validates a context and adds the path of the market's featured lists for its industry. */
export function readContext(raw: ClientContext) {
  const { industry, ...context } = contextSchema.parse(raw);
  if (!industry) return { ...context, featuredScope: undefined };
  const ids = [industry.industryCode, industry.identityTypeId].map(encodeURIComponent);
  return { ...context, featuredScope: { ...industry, basePath: `/featured/${ids.join('/')}` } };
}

/** Holds whom the requests are for, and aborts those that a change makes obsolete. */
export class EditionContext {
  #current: StoredContext | undefined;
  readonly #controllers = {
    identity: new AbortController(),
    locale: new AbortController(),
    scope: new AbortController(),
  };

  /** Throws `UNAUTHENTICATED` while nobody is signed in. */
  require(): StoredContext {
    if (!this.#current) throw new IndustryEditionError('UNAUTHENTICATED');
    return this.#current;
  }

  /** Returns a signal that aborts with the caller's, or when the level changes. */
  signalOf(level: Level, caller?: AbortSignal): AbortSignal {
    const { signal } = this.#controllers[level];
    return caller ? AbortSignal.any([signal, caller]) : signal;
  }

  /** Replaces the context and returns the levels that changed. */
  set(context: ClientContext | undefined): Level[] {
    const before = this.#current;
    const next = context && readContext(context);
    const first = [
      before?.identity !== next?.identity || before?.identityKey !== next?.identityKey,
      before?.locale !== next?.locale,
      before?.client !== next?.client ||
        before?.featuredScope?.basePath !== next?.featuredScope?.basePath,
    ].indexOf(true);
    const changed = first === -1 ? [] : levels.slice(first);
    const obsolete = changed.map((level) => this.#controllers[level]);
    this.#current = next;
    // An abort listener may start a request, which must get the new signal.
    for (const level of changed) this.#controllers[level] = new AbortController();
    for (const controller of obsolete) controller.abort(new IndustryEditionError('CANCELLED'));
    return changed;
  }
}
