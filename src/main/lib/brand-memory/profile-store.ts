import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { readContainedFile } from '#main/lib/system/contained-files.ts';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import {
  type BrandProfileDocument,
  brandProfileDocumentSchema,
  type BrandProfileUpdate,
  type BrandProfileView,
  createEmptyDocument,
} from '#shared/brand-memory/profile.ts';
import { MAX_LOGO_BYTES } from '#shared/brand-memory/records.ts';
import { BrandMemoryDataError } from './errors.ts';
import { decodeLogo } from './logo.ts';

const assetFolder = 'assets';

/** Stores what the user has told about their brand, and its logo. */
export class BrandProfileStore {
  readonly #directory: string;
  readonly #file: JsonStateFile<BrandProfileDocument>;

  constructor(directory: string) {
    this.#directory = directory;
    this.#file = new JsonStateFile({
      file: path.join(directory, 'brand-profile.json'),
      schema: brandProfileDocumentSchema,
      initial: createEmptyDocument,
    });
  }

  read(): Promise<BrandProfileDocument> {
    return this.#file.read();
  }

  async readView(): Promise<BrandProfileView> {
    const document = await this.read();
    return { ...document, logoUrl: await this.#readLogo(document) };
  }

  async #readLogo({ profile }: BrandProfileDocument): Promise<string | null> {
    const { logoAssetId } = profile.brandInfo;
    if (!logoAssetId) return null;
    try {
      const file = `${assetFolder}/${logoAssetId}`;
      const data = await readContainedFile(this.#directory, file, MAX_LOGO_BYTES);
      return `data:${lookupMimeType(logoAssetId)};base64,${data.toString('base64')}`;
    } catch {
      // The details are worth showing without the picture.
      return null;
    }
  }

  /**
   * Throws "conflict" if the details have another revision by now, and "invalidImage" for a logo that is no picture.
   * `check` runs right before the write.
   */
  async save(
    { profile, logo, expectedRevision }: BrandProfileUpdate,
    check: () => void = () => {},
  ): Promise<BrandProfileView> {
    const created = logo ? await this.#writeLogo(logo) : null;
    let replaced: string | null = null;
    try {
      await this.#file.update(({ revision, profile: current, schemaVersion }) => {
        if (revision !== expectedRevision) throw new BrandMemoryDataError('conflict');
        check();
        const before = current.brandInfo.logoAssetId;
        if (logo !== undefined) replaced = before;
        const logoAssetId = logo === undefined ? before : created;
        const brandInfo = { ...profile.brandInfo, logoAssetId };
        return { schemaVersion, revision: revision + 1, profile: { ...profile, brandInfo } };
      });
    } catch (error) {
      await this.#removeLogo(created);
      throw error;
    }
    await this.#removeLogo(replaced);
    return this.readView();
  }

  async #removeLogo(name: string | null): Promise<void> {
    if (name)
      await rm(path.join(this.#directory, assetFolder, path.basename(name)), { force: true });
  }

  async #writeLogo(logo: NonNullable<BrandProfileUpdate['logo']>): Promise<string> {
    const { data, extension } = decodeLogo(logo);
    const name = `${randomUUID()}.${extension}`;
    const folder = path.join(this.#directory, assetFolder);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFileAtomic(path.join(folder, name), data);
    return name;
  }
}
