import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { OpenResult, OpenTarget } from '#shared/files/file-actions.ts';
import { ApplicationQueryCache } from './application-query-cache.ts';
import {
  type FileApplicationProvider,
  isExcludedApplication,
  type LaunchHooks,
} from './provider.ts';
import type { RegisteredTargets } from './registered-targets.ts';

interface Deps {
  platform: string;
  provider?: FileApplicationProvider;
  registered: Pick<RegisteredTargets, 'list' | 'openRegisteredTarget'>;
  /** Throws if a view holds the file and has not handed it over. */
  assertUnhandedOpen?: (file: string) => void | Promise<void>;
  /** Has the view that holds a file save it and open it elsewhere. Returns nothing if none holds it. */
  handOver?: (file: string, target: OpenTarget) => Promise<OpenResult | undefined>;
}

export interface OfferedApplication {
  target: OpenTarget;
  name: string;
  /** A data URL. */
  icon: string | null;
  isDefault?: boolean;
}

interface Offer {
  success: boolean;
  applications: OfferedApplication[];
  error?: string;
}

/** The device and inode are decimal texts, because they exceed the safe integers. */
interface MountedFileIdentity {
  realPath: string;
  dev: string;
  ino: string;
}

class ArtifactFileIdentityError extends Error {}

/** Offers the installed applications that can open a file, and opens it with one of them. */
export class SystemFileApplicationService {
  readonly #deps: Deps;
  readonly #cache = new ApplicationQueryCache<Offer>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Never throws. If the system cannot be asked, only the well-known tools are offered. Only these open folders. */
  async listApplications(file: string): Promise<Offer> {
    const { platform, provider, registered } = this.#deps;
    const isFolder = await stat(file).then(
      (stats) => stats.isDirectory(),
      () => false,
    );
    if (isFolder) return { success: true, applications: await registered.list(file) };
    return this.#cache.queryApplications(path.extname(file).toLowerCase() || file, async () => {
      const tools = await registered.list(file);
      try {
        const list = await provider?.list(file);
        const apps = (list?.apps ?? [])
          .filter((app) => !isExcludedApplication(app, platform))
          .map(({ identifier, name, icon }) => {
            const isDefault = identifier === list?.defaultAppIdentifier;
            return { target: { identifier }, name, icon, isDefault };
          });
        const others = tools.filter((tool) => !apps.some(({ name }) => name === tool.name));
        return { success: true, applications: [...apps, ...others] };
      } catch (error) {
        return { success: false, applications: tools, error: errorMessage(error) };
      }
    });
  }

  /** Opens a file of a conversation. `check` throws if the caller's identity is gone. Never throws. */
  async openIdentityTarget(
    file: string,
    target: OpenTarget,
    check: () => void,
  ): Promise<OpenResult> {
    try {
      const identity = await identify(file);
      if (!identity) return { success: false, reason: 'unsupported_path' };
      const handedOver = await this.#deps.handOver?.(identity.realPath, target);
      if (handedOver) return handedOver;
      await this.assertUnhandedExternalOpen(identity.realPath);
      check();
      if (!(await this.#includesTarget(identity.realPath, target))) {
        return { success: false, reason: 'invalid_app' };
      }
      check();
      return await this.#open(identity.realPath, target, {
        beforeLaunch: async () => {
          if (!isSameFile(identity, await identify(file))) {
            throw new ArtifactFileIdentityError('The file was replaced before it could be opened');
          }
          await this.assertUnhandedExternalOpen(identity.realPath);
          check();
        },
      });
    } catch (error) {
      const reason = error instanceof ArtifactFileIdentityError ? 'access_denied' : 'open_failed';
      return { success: false, reason, error: errorMessage(error) };
    }
  }

  /** Opens a folder with one of the offered tools. Never throws. */
  async openFolder(folder: string, target: OpenTarget, check: () => void): Promise<OpenResult> {
    try {
      if (!(await this.#includesTarget(folder, target)))
        return { success: false, reason: 'invalid_app' };
      check();
      return await this.#open(folder, target, {});
    } catch (error) {
      return { success: false, reason: 'open_failed', error: errorMessage(error) };
    }
  }

  /** Opens a file by an application's identifier, which must be among those offered for it. */
  openIdentityFileWithApp(
    file: string,
    identifier: string,
    check: () => void,
  ): Promise<OpenResult> {
    const target: OpenTarget = this.#deps.provider
      ? { identifier }
      : { type: 'registered', id: 'default-app' };
    return this.openIdentityTarget(file, target, check);
  }

  /** Opens a file that a viewer has pinned, if it still has the SHA-256 digest. The provider's errors pass through. */
  async openMountedTarget(
    identity: MountedFileIdentity,
    target: OpenTarget,
    expectedHash: string,
    hooks: {
      beforeOpen?: () => Promise<void>;
      afterVerify?: () => void;
      onUnavailable?: () => void;
    } = {},
  ): Promise<OpenResult> {
    const { realPath } = identity;
    if (!isSameFile(identity, await identify(realPath).catch(() => undefined))) {
      return { success: false, reason: 'access_denied' };
    }
    if (!(await this.#includesTarget(realPath, target)))
      return { success: false, reason: 'invalid_app' };
    return this.#open(realPath, target, {
      onUnavailable: hooks.onUnavailable,
      async beforeLaunch() {
        await hooks.beforeOpen?.();
        await verifyArtifactHash(realPath, expectedHash);
        hooks.afterVerify?.();
      },
    });
  }

  /** Throws if the path or `file:` URL names a file that another program must not open now. */
  async assertUnhandedExternalOpen(pathOrUrl: string): Promise<void> {
    const { assertUnhandedOpen } = this.#deps;
    const isFileUrl = /^file:/i.test(pathOrUrl);
    if (!assertUnhandedOpen || (!isFileUrl && /^[a-z][a-z\d+.-]+:/i.test(pathOrUrl))) return;
    let file = pathOrUrl;
    try {
      if (isFileUrl) file = fileURLToPath(pathOrUrl);
      if (!(await stat(file)).isFile()) return;
    } catch (error) {
      if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return;
    }
    await assertUnhandedOpen(file);
  }

  async #includesTarget(file: string, target: OpenTarget): Promise<boolean> {
    const offered =
      'type' in target
        ? await this.#deps.registered.list(file)
        : (await this.listApplications(file)).applications;
    const isImplied = 'type' in target && (target.id === 'default-app' || target.id === 'folder');
    return isImplied || offered.some((app) => keyOf(app.target) === keyOf(target));
  }

  async #open(file: string, target: OpenTarget, given: LaunchHooks): Promise<OpenResult> {
    const { provider, registered } = this.#deps;
    const hooks: LaunchHooks = {
      ...given,
      onUnavailable: () => {
        this.#cache.clear();
        given.onUnavailable?.();
      },
    };
    if ('type' in target) return registered.openRegisteredTarget(target.id, file, hooks);
    if (!provider) return { success: false, reason: 'invalid_app' };
    await provider.open(file, target.identifier, hooks);
    return { success: true };
  }
}

function keyOf(target: OpenTarget): string {
  return 'type' in target ? target.id : target.identifier;
}

/** Returns undefined for anything but a regular file. */
async function identify(file: string): Promise<MountedFileIdentity | undefined> {
  const realPath = await realpath(file);
  const stats = await stat(realPath, { bigint: true });
  return stats.isFile() ? { realPath, dev: String(stats.dev), ino: String(stats.ino) } : undefined;
}

function isSameFile(a: MountedFileIdentity, b: MountedFileIdentity | undefined): boolean {
  return a.realPath === b?.realPath && a.dev === b.dev && a.ino === b.ino;
}

async function verifyArtifactHash(file: string, expectedHash: string): Promise<void> {
  if ((await sha256OfFile(file)) !== expectedHash.toLowerCase()) {
    throw new ArtifactFileIdentityError('The content of the file has changed');
  }
}
