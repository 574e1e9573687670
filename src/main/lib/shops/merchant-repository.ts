import { readFile } from 'node:fs/promises';
import * as z from 'zod';
import type { Lease } from '#main/lib/system/lease.ts';
import { errorCode } from '#shared/errors.ts';
import { cloudShopSchema } from '#shared/shops/gateway-api.ts';
import { parseJson } from '#shared/json.ts';
import { MerchantError } from './errors.ts';

const shopSchema = cloudShopSchema.extend({ id: z.string().min(1), createdAt: z.string() });

const merchantStateSchema = z.object({
  /** The newest comes first. */
  shops: z.array(shopSchema),
  /** How the last attempt to have a platform confirm a shop went. */
  kibuyAttempt: z
    .object({
      status: z.string(),
      failureReason: z.string().optional(),
      failureCode: z.string().optional(),
    })
    .optional(),
  /** The shop that was verified last, with which the user goes on. */
  resumeShopId: z.string().optional(),
});

/** The states stay unread until their owner asks, so a damaged one harms nobody else. */
const documentSchema = z.object({
  version: z.literal(1),
  accounts: z.record(z.string(), z.unknown()),
});

export type Shop = z.infer<typeof shopSchema>;
export type MerchantState = z.infer<typeof merchantStateSchema>;
type MerchantAccountsFile = z.infer<typeof documentSchema>;

/** Keeps the shops of all identities in one file. Callers reach only the state of the key that they name. */
export class MerchantRepository {
  readonly #file: string;
  #lastWrite: Promise<unknown> = Promise.resolve();

  constructor(file: string) {
    this.#file = file;
  }

  /** Throws "read_failed" if the file or the state is damaged. */
  async read(key: string, lease: Lease): Promise<MerchantState> {
    return stateOf(await lease.wait(this.#readDocument()), key);
  }

  /** Applies the change to the current state, one write after the other, and returns the new state. */
  async write(
    key: string,
    change: (state: MerchantState) => MerchantState,
    lease: Lease,
  ): Promise<MerchantState> {
    const write = this.#lastWrite.then(async () => {
      const document = await lease.wait(this.#readDocument());
      const state = merchantStateSchema.parse(change(stateOf(document, key)));
      const accounts = { ...document.accounts, [key]: state };
      await lease.writeFile(this.#file, JSON.stringify({ version: 1, accounts }));
      return state;
    });
    this.#lastWrite = write.catch(() => {});
    return write;
  }

  async #readDocument(): Promise<MerchantAccountsFile> {
    try {
      return documentSchema.parse(parseJson(await readFile(this.#file, 'utf8')));
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return { version: 1, accounts: {} };
      throw new MerchantError('read_failed', { cause: error });
    }
  }
}

function stateOf({ accounts }: MerchantAccountsFile, key: string): MerchantState {
  if (!Object.hasOwn(accounts, key)) return { shops: [] };
  const { data, error } = merchantStateSchema.safeParse(accounts[key]);
  if (error) throw new MerchantError('read_failed', { cause: error });
  return data;
}
