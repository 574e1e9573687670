import path from 'node:path';
import * as z from 'zod';
import { StateFile } from '../core/state-file.ts';

const capabilitySchema = z.object({
  resource_type: z.enum(['skill', 'plugin', 'connector']),
  public_market_visible: z.boolean().optional(),
  personal_upload_enabled: z.boolean().optional(),
  team_submission_enabled: z.boolean().optional(),
});

const submissionSchema = z.looseObject({
  submission_id: z.string(),
  type: z.enum(['skill', 'plugin', 'connector']),
  status: z.enum(['approved', 'rejected']),
  user_id: z.string(),
});

const organisationSchema = z.object({
  capabilities: z.array(capabilitySchema).default([]),
  /** What the service answers as the marketplace configuration. */
  configuration: z.looseObject({}).default({}),
  /** The keys of the known connectors that the organisation offers. */
  connectors: z.array(z.string()).default([]),
  /** What every member's application installs. */
  required: z
    .object({
      skills: z.array(z.string()).default([]),
      plugins: z.array(z.string()).default([]),
      connectors: z.array(z.string()).default([]),
      /** Further entries of the manifest, sent as they are. */
      entries: z.array(z.unknown()).default([]),
    })
    .prefault({}),
  lease_seconds: z
    .number()
    .positive()
    .default(7 * 24 * 60 * 60),
  submissions: z.array(submissionSchema).default([]),
  /** How often each package was installed, by kind and id. */
  downloads: z.record(z.string(), z.number()).default({}),
});

export type OrganisationState = z.infer<typeof organisationSchema>;
export type StoredSubmission = z.infer<typeof submissionSchema>;

/** Keeps the settings of each organisation in `organisation-markets.json`, which may be edited while it runs. */
export class OrganisationStates {
  readonly #file: StateFile<Record<string, OrganisationState>>;

  constructor(folder: string) {
    this.#file = new StateFile({
      file: path.join(folder, 'organisation-markets.json'),
      schema: z.record(z.string(), organisationSchema),
      initial: () => ({}),
    });
  }

  read(organisationId: string): OrganisationState {
    return this.#file.read()[organisationId] ?? createInitialState();
  }

  update(
    organisationId: string,
    change: (state: OrganisationState) => Partial<OrganisationState>,
  ): void {
    this.#file.update((all) => {
      const state = all[organisationId] ?? createInitialState();
      return { ...all, [organisationId]: { ...state, ...change(state) } };
    });
  }
}

function createInitialState(): OrganisationState {
  const entry = (resource_type: string) => ({
    resource_type,
    custom_entry_enabled: true,
    custom_entry_mode: 'enterprise_market',
  });
  return organisationSchema.parse({
    configuration: {
      enterprise: { enabled: true },
      resource_settings: ['skill', 'connector', 'expert_kit'].map(entry),
    },
    connectors: ['deepwiki', 'context7'],
    required: { skills: ['house-style'] },
  });
}
