import path from 'node:path';
import * as z from 'zod';
import { StateFile } from '../core/state-file.ts';

const deviceRequestSchema = z.object({
  id: z.string(),
  device_name: z.string(),
  status: z.enum(['pending', 'approved', 'rejected']),
  review_comment: z.string().default(''),
  reviewed_at: z.string().nullable().default(null),
  created_at: z.string(),
});

const settingsSchema = z.strictObject({
  /** The gateway refuses requests once this many tokens were counted in a calendar month. */
  monthlyTokenLimit: z.int().positive().optional(),
  hasSeat: z.boolean().default(true),
  /** Whether the user has linked their cloud account. */
  hasCloudAccount: z.boolean().default(false),
  /** Whether they have allowed rewards to go there. */
  isCloudAccountAuthorized: z.boolean().default(false),
  seatRequest: z.object({ id: z.string(), requestedAt: z.string() }).optional(),
  /** Asks the user after each feedback how satisfied they are. */
  asksAfterFeedback: z.boolean().default(false),
  environmentVariables: z.record(z.string(), z.string()).default({}),
  /** "approved" admits only approved devices, and "closed" also refuses new requests. */
  trustedDevices: z.enum(['all', 'approved', 'closed']).default('all'),
  /** The latest request of each device, by its id. */
  deviceRequests: z.record(z.string(), deviceRequestSchema).default({}),
});

export type IdentitySettings = z.infer<typeof settingsSchema>;
export type DeviceRequest = z.infer<typeof deviceRequestSchema>;

/** Keeps what an administrator decides about each identity, in a file that can be edited by hand. */
export class AccountSettings {
  readonly #file: StateFile<Record<string, IdentitySettings>>;

  constructor({ folder }: { folder: string }) {
    this.#file = new StateFile({
      file: path.join(folder, 'account-settings.json'),
      schema: z.record(z.string(), settingsSchema),
      initial: () => ({}),
    });
  }

  get(identityId: string): IdentitySettings {
    return this.#file.read()[identityId] ?? settingsSchema.parse({});
  }

  /** Throws if the result is invalid. */
  update(identityId: string, change: Partial<IdentitySettings>): void {
    const settings = settingsSchema.parse({ ...this.get(identityId), ...change });
    this.#file.update((all) => ({ ...all, [identityId]: settings }));
  }
}
