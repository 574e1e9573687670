import { mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { RecoveredRoots } from '../plugins/package/recovered-roots.ts';
import { removePluginDirectory } from '../plugins/package/remove-plugin-directory.ts';
import {
  listSkillFolderNames,
  replaceDirectory,
  skillFolderPath,
} from '../skills/skill-directories.ts';
import { type IdentityExtensionSource, readRuntimeSources } from './runtime-sources.ts';

export type IdentityExtensionKind = 'skills' | 'plugins';

type Scope = LocalIdentityScope;

/** Returns whether a package may be used now, for example because its lease has not expired. */
export type ExtensionActivationCheck = (
  scope: Scope,
  kind: IdentityExtensionKind,
  folderName: string,
) => boolean;

interface Deps {
  /** Returns the directory that holds all extensions of an identity. */
  root: (identityKey: string) => string;
}

/** Stores the skills and plugins that an organisation gives to one identity. Other identities never see them. */
export class IdentityExtensionStore {
  readonly #deps: Deps;
  readonly #changes = new KeyedMutex();
  readonly #recovered = new RecoveredRoots();
  readonly #changed = new Emitter<Scope>();
  #isActive: ExtensionActivationCheck = () => true;

  /** Fires after a package was published or removed. */
  readonly onChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Hides the packages that the check rejects, until the returned function is called. */
  setActivationCheck(isActive: ExtensionActivationCheck): Dispose {
    const previous = this.#isActive;
    this.#isActive = isActive;
    return () => {
      if (this.#isActive === isActive) this.#isActive = previous;
    };
  }

  /** Returns the names of the usable packages, sorted. */
  async listFolderNames(scope: Scope, kind: IdentityExtensionKind): Promise<string[]> {
    assertLocalIdentityScope(scope);
    const root = this.#directory(scope, kind);
    await this.#recovered.recover(root);
    const names = await listSkillFolderNames(root);
    assertLocalIdentityScope(scope);
    return names.filter((name) => this.#isActive(scope, kind, name));
  }

  /** Returns where a package of that name is kept, installed or not. Throws if the name is invalid. */
  packagePath(scope: Scope, kind: IdentityExtensionKind, folderName: string): string {
    return skillFolderPath(this.#directory(scope, kind), folderName);
  }

  /** Returns the path of a usable package, or undefined. */
  async find(
    scope: Scope,
    kind: IdentityExtensionKind,
    folderName: string,
  ): Promise<string | undefined> {
    assertLocalIdentityScope(scope);
    const directory = this.packagePath(scope, kind, folderName);
    await this.#recovered.recover(path.dirname(directory));
    const found = await stat(directory).catch(() => undefined);
    assertLocalIdentityScope(scope);
    return found?.isDirectory() && this.#isActive(scope, kind, folderName) ? directory : undefined;
  }

  /** Installs a copy of the staged directory and returns its path. A failure keeps the old version. */
  async publish(
    scope: Scope,
    kind: IdentityExtensionKind,
    folderName: string,
    stagedDirectory: string,
  ): Promise<string> {
    const directory = this.packagePath(scope, kind, folderName);
    await this.#recovered.recover(path.dirname(directory));
    await this.#changes.run(directory, async () => {
      await mkdir(path.dirname(directory), { recursive: true, mode: 0o700 });
      assertLocalIdentityScope(scope);
      await replaceDirectory(stagedDirectory, directory);
    });
    this.#changed.emit(scope);
    return directory;
  }

  /** Returns false if there was no such package. */
  async remove(scope: Scope, kind: IdentityExtensionKind, folderName: string): Promise<boolean> {
    const directory = this.packagePath(scope, kind, folderName);
    const isRemoved = await this.#changes.run(directory, async () => {
      const found = await stat(directory).catch(() => undefined);
      assertLocalIdentityScope(scope);
      if (!found) return false;
      await removePluginDirectory(directory);
      return true;
    });
    if (isRemoved) this.#changed.emit(scope);
    return isRemoved;
  }

  /** Lists the skills and plugins that engines may load. A package that cannot be read is left out. */
  async listRuntimeSources(scope: Scope): Promise<IdentityExtensionSource[]> {
    const sources: IdentityExtensionSource[] = [];
    for (const kind of ['skills', 'plugins'] as const) {
      for (const folderName of await this.listFolderNames(scope, kind)) {
        const directory = this.packagePath(scope, kind, folderName);
        sources.push(...(await readRuntimeSources(kind, folderName, directory)));
      }
    }
    assertLocalIdentityScope(scope);
    return sources;
  }

  #directory({ identityKey }: Scope, kind: IdentityExtensionKind): string {
    return path.join(this.#deps.root(identityKey), kind);
  }
}

let store: IdentityExtensionStore | undefined;

export function getIdentityExtensionStore(): IdentityExtensionStore {
  store ??= new IdentityExtensionStore({
    root: (identityKey) => pathManager.getSdkResourceDir('extensions', identityKey),
  });
  return store;
}
