import { randomUUID } from 'node:crypto';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { SkillInstallPreview } from '#shared/extension-market/skill-records.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ResolvedSkillInstall, SkillInstallResolver } from './resolved-install.ts';

export interface InstallPreview {
  context: ResolvedSkillInstall;
  targetFolderName: string;
  identityScope?: LocalIdentityScope;
  /** The window that asked. */
  webContentsId: number;
  expiresAt: number;
}

interface Deps {
  resolver: SkillInstallResolver;
  /** Returns the identity to install for, where identities are isolated. */
  captureScope: () => LocalIdentityScope | undefined;
  now: () => number;
}

const lifetimeMs = 10 * 60_000;
const capacity = 32;

/** Keeps what the user is being asked to install. Each preview is good for one attempt in the window that asked. */
export class SkillInstallPreviews {
  readonly #deps: Deps;
  readonly #pending = new Map<string, InstallPreview>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  createMarketInstallPreview(request: {
    webContentsId: number | undefined;
    name: string;
    version?: string;
    industryCode?: string;
  }): Promise<SkillInstallPreview> {
    const { name, version, industryCode } = request;
    return this.#create(request.webContentsId, () =>
      this.#deps.resolver.resolveMarketInstall(name, version, industryCode),
    );
  }

  createSharedInstallPreview(request: {
    webContentsId: number | undefined;
    shareId: string;
  }): Promise<SkillInstallPreview> {
    return this.#create(request.webContentsId, () =>
      this.#deps.resolver.resolveSharedInstall(request.shareId),
    );
  }

  consumeMarketInstallPreview(request: {
    previewToken: string | undefined;
    webContentsId: number | undefined;
    name: string;
    version?: string;
  }): Promise<InstallPreview> {
    const { name, version } = request;
    return this.#consume(
      request,
      ({ skill, shareId }) =>
        skill.id === name &&
        shareId === undefined &&
        (version === undefined || version === skill.version),
    );
  }

  consumeSharedInstallPreview(request: {
    previewToken: string | undefined;
    webContentsId: number | undefined;
    shareId: string;
  }): Promise<InstallPreview> {
    return this.#consume(request, ({ shareId }) => shareId === request.shareId);
  }

  async #create(
    webContentsId: number | undefined,
    resolve: () => Promise<ResolvedSkillInstall>,
  ): Promise<SkillInstallPreview> {
    const { captureScope, now } = this.#deps;
    if (!webContentsId || !Number.isInteger(webContentsId) || webContentsId < 0) {
      throw new CodedError('SKILL_PREVIEW_WINDOW_REQUIRED');
    }
    const identityScope = captureScope();
    const context = await resolve();
    if (identityScope) assertLocalIdentityScope(identityScope);
    for (const [token, { expiresAt }] of this.#pending) {
      if (expiresAt <= now()) this.#pending.delete(token);
    }
    const [oldest] = this.#pending.keys();
    if (this.#pending.size >= capacity && oldest !== undefined) this.#pending.delete(oldest);
    const previewToken = randomUUID();
    const {
      id: targetFolderName,
      name,
      nameCn,
      description,
      descriptionCn,
      version,
    } = context.skill;
    const expiresAt = now() + lifetimeMs;
    const preview = { context, targetFolderName, identityScope, webContentsId, expiresAt };
    this.#pending.set(previewToken, preview);
    return {
      previewToken,
      folderName: targetFolderName,
      name,
      nameCn,
      description,
      descriptionCn,
      version,
      author: (context.shareId && context.skill.author) || null,
    };
  }

  async #consume(
    request: { previewToken: string | undefined; webContentsId: number | undefined },
    matches: (context: ResolvedSkillInstall) => boolean,
  ): Promise<InstallPreview> {
    const { previewToken = '', webContentsId } = request;
    const preview = this.#pending.get(previewToken);
    // Removed first, so that two attempts with one token cannot both proceed.
    this.#pending.delete(previewToken);
    if (!preview || preview.expiresAt <= this.#deps.now()) {
      throw new CodedError('SKILL_PREVIEW_REQUIRED');
    }
    if (preview.webContentsId !== webContentsId || !matches(preview.context)) {
      throw new CodedError('SKILL_PREVIEW_MISMATCH');
    }
    const { identityScope, context } = preview;
    if (identityScope) assertLocalIdentityScope(identityScope);
    await this.#deps.resolver.revalidateResolvedInstall(context);
    if (identityScope) assertLocalIdentityScope(identityScope);
    return preview;
  }
}
