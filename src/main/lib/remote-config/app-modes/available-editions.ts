import { Emitter } from '#shared/async/emitter.ts';
import {
  identifierSchema,
  type IndustryEdition,
  industryEditionSchema,
  isEdition,
} from '#shared/industry-editions/records.ts';
import type { ModuleRegistration } from '../client-config/adapter-registry.ts';
import { AVAILABLE_INDUSTRY_EDITIONS_SOURCE_ID } from '../client-config/module-keys.ts';
import { type EditionCatalog, emptyCatalog } from './edition-catalog.ts';

const changed = new Emitter();
let held = emptyCatalog;

/** The configurable editions that the server last listed for the identity. */
export const availableEditions = { get: (): EditionCatalog => held, onChange: changed.on };

export const availableEditionsModule: ModuleRegistration<IndustryEdition[]> = {
  sourceId: AVAILABLE_INDUSTRY_EDITIONS_SOURCE_ID,
  moduleKey: 'editions',
  syncMode: 'pull-primary',
  refreshPolicy: { requestTimeoutMs: 5000, failureRetryDelaysMs: [5000, 30_000, 120_000] },
  cachePolicy: { persistence: 'module-table' },
  prepare(raw) {
    const listed = raw ?? [];
    if (!Array.isArray(listed)) return { ok: false, reason: 'the editions are not a list' };
    const value = listed
      .filter(isEdition)
      .map((edition) => industryEditionSchema.parse(edition))
      .filter(({ industryCode }) => identifierSchema.safeParse(industryCode).success);
    return { ok: true, value };
  },
  onState(state) {
    held = state ? { status: state.phase, editions: state.value ?? [] } : emptyCatalog;
    changed.emit();
  },
};
