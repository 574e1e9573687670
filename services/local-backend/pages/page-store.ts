import { randomBytes, randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { ssoPolicySchema, toSsoPolicy } from '#shared/pages/access.ts';
import type { deploymentSchema } from '#shared/pages/records.ts';
import { StateFile } from '../core/state-file.ts';

const storedPageSchema = z.object({
  domain: z.string().regex(/^[a-z\d-]+$/),
  pageId: z.string(),
  identityId: z.string(),
  appModeId: z.string(),
  name: z.string(),
  workSessionId: z.string().optional(),
  sso: ssoPolicySchema,
  deployment: z
    .object({ id: z.uuid(), version: z.int(), publishedAt: z.string(), paths: z.array(z.string()) })
    .optional(),
});
export type StoredPage = z.infer<typeof storedPageSchema>;

/** Keeps the pages and their files. A file is stored under its index, so no uploaded name reaches the disk. */
export class PageStore {
  readonly #directory: string;
  readonly #state: StateFile<StoredPage[]>;

  constructor(folder: string) {
    this.#directory = path.join(folder, 'pages');
    this.#state = new StateFile({
      file: path.join(folder, 'pages.json'),
      schema: z.array(storedPageSchema),
      initial: () => [],
    });
  }

  list(): StoredPage[] {
    return this.#state.read();
  }

  find(domain: string): StoredPage | undefined {
    return this.list().find((page) => page.domain === domain);
  }

  /** Adds a page that only its owner may open. */
  create(fields: Omit<StoredPage, 'domain' | 'sso'>): StoredPage {
    const slug = (fields.name.toLowerCase().match(/[a-z\d]+/g) ?? ['page']).join('-').slice(0, 30);
    const page = {
      ...fields,
      domain: `${slug}-${randomBytes(5).toString('hex')}`,
      sso: toSsoPolicy({ accessMode: 'only_me', accessMembers: [] }),
    };
    this.#state.update((pages) => [page, ...pages]);
    return page;
  }

  update(domain: string, change: Partial<StoredPage>): void {
    this.#state.update((pages) =>
      pages.map((page) => (page.domain === domain ? { ...page, ...change } : page)),
    );
  }

  /** Replaces the page's files. Visitors see the old ones until all new ones are stored. */
  async deploy(page: StoredPage, { name, files }: z.infer<typeof deploymentSchema>) {
    const deployment = {
      id: randomUUID(),
      version: (page.deployment?.version ?? 0) + 1,
      publishedAt: new Date().toISOString(),
      paths: files.map((file) => file.path),
    };
    const directory = path.join(this.#directory, page.domain, deployment.id);
    await mkdir(directory, { recursive: true, mode: 0o700 });
    for (const [index, { base64 }] of files.entries()) {
      await writeFile(path.join(directory, String(index)), base64, 'base64');
    }
    this.update(page.domain, { name, deployment });
    if (page.deployment) await this.#remove(page.domain, page.deployment.id);
    return deployment;
  }

  async delete(domain: string): Promise<void> {
    this.#state.update((pages) => pages.filter((page) => page.domain !== domain));
    await this.#remove(domain);
  }

  /** Returns where a file of the page is stored, or undefined if the page has no such file. */
  locate({ domain, deployment }: StoredPage, file: string): string | undefined {
    const index = deployment?.paths.indexOf(file) ?? -1;
    if (!deployment || index < 0) return undefined;
    return path.join(this.#directory, domain, deployment.id, String(index));
  }

  #remove(...segments: string[]): Promise<void> {
    return rm(path.join(this.#directory, ...segments), { recursive: true, force: true });
  }
}
