import { lstatSync } from 'node:fs';
import path from 'node:path';
import { attempt, listAncestors } from '../../file-checks.ts';
import { isDrivePath, isSamePath, isWithin, stripNamespacePrefix } from '../files.ts';
import type { HookRequest } from '../runner/frames.ts';
import { type ImageContext, type ProcessImage, resolveVzxProcessImage } from './process-images.ts';

/** Describes the files that a toolchain keeps for itself, and that it may use without approval. */
interface StateProvider {
  kind: ProcessImage['kind'];
  operations: ReadonlySet<string>;
  matchesToolchain: (image: ProcessImage, context: ImageContext) => boolean;
  getStateRoots: (image: ProcessImage, context: ImageContext) => string[];
  matchesStateLeaf: (name: string) => boolean;
  matchesAdditionalStatePath?: (
    image: ProcessImage,
    file: string,
    context: ImageContext,
  ) => boolean;
  resolveDirectoryPreparation?: (
    image: ProcessImage,
    directory: string,
    knownFolder: string,
    context: ImageContext,
  ) => string | undefined;
}

const getPowerShellStateRoots: StateProvider['getStateRoots'] = (_image, { localAppData }) =>
  localAppData
    ? ['Microsoft/PowerShell', 'Microsoft/Windows/PowerShell'].map((root) =>
        path.join(localAppData, root),
      )
    : [];

const providers: StateProvider[] = [
  {
    kind: 'powershell',
    operations: new Set(['read', 'write', 'create']),
    matchesToolchain: (_image, { localAppData }) => localAppData !== undefined,
    getStateRoots: getPowerShellStateRoots,
    matchesStateLeaf: (name) => /^(?:ModuleAnalysisCache|StartupProfileData)(?:-\w+)?$/i.test(name),
    resolveDirectoryPreparation: (image, directory, knownFolder, context) =>
      getPowerShellStateRoots(image, context).find(
        (root) => knownFolder === 'LocalAppData' && isSamePath(root, directory),
      ),
  },
  {
    kind: 'rustup',
    // These files choose the compiler that later runs outside the sandbox, so they are never writable.
    operations: new Set(['read']),
    matchesToolchain: ({ readRoots }) => readRoots.length > 0,
    getStateRoots: ({ readRoots }) => readRoots,
    matchesStateLeaf: (name) => name.toLowerCase() === 'settings.toml',
    matchesAdditionalStatePath: (_image, file, { userProfile }) =>
      !!userProfile && isSamePath(file, path.join(userProfile, '.cargo', '.global-cache')),
  },
];

/** Grants a program access to a state file of its own toolchain. */
export function resolveVzxToolchainStateAccess(
  { imagePath = '', path: requested, operation, objectType }: HookRequest,
  context: ImageContext,
): { kind: string; path: string; operation: string; objectType: 'file' } | undefined {
  const named = stripNamespacePrefix(requested);
  const image =
    isDrivePath(named) && objectType === 'file' && resolveVzxProcessImage(imagePath, context);
  if (!image) return undefined;
  const file = path.resolve(named);
  const provider = listProviders(image, context).find(({ operations }) =>
    operations.has(operation),
  );
  if (!provider) return undefined;
  const isInRoot = provider
    .getStateRoots(image, context)
    .some((root) => isSamePath(root, path.dirname(file)));
  const isState =
    (isInRoot && provider.matchesStateLeaf(path.basename(file))) ||
    provider.matchesAdditionalStatePath?.(image, file, context);
  if (!isState || !isAllowedStateFile(file, context)) return undefined;
  return { kind: provider.kind, path: file, operation, objectType };
}

/** Grants a program the creation of the directory for its toolchain's state. */
export function resolveVzxToolchainStateDirectoryPreparation(
  request: HookRequest,
  context: ImageContext,
): { kind: string; path: string } | undefined {
  const {
    api,
    operation,
    objectType,
    metadataOnly,
    targetPath,
    imagePath = '',
    knownFolderContext,
  } = request;
  const directory = stripNamespacePrefix(request.path);
  const isCreation =
    api === 'CreateDirectoryW' && operation === 'create' && objectType === 'directory';
  if (!isCreation || metadataOnly || targetPath || !knownFolderContext || !isDrivePath(directory))
    return undefined;
  const image = resolveVzxProcessImage(imagePath, context);
  if (!image || isWithin(context.deniedPaths, directory)) return undefined;
  const provider = listProviders(image, context).find(({ resolveDirectoryPreparation }) => {
    const prepared = resolveDirectoryPreparation?.(image, directory, knownFolderContext, context);
    return prepared && isAllowedStateFile(prepared, context);
  });
  return provider && { kind: provider.kind, path: path.resolve(directory) };
}

/** A link of either kind would let a write to the state file change another file. */
function isUnlinkedToolchainStateFilePath(file: string): boolean {
  const isUnlinked = attempt(() => {
    const [root, ...ancestors] = listAncestors(file).map((directory) =>
      lstatSync(directory, { throwIfNoEntry: false }),
    );
    const own = lstatSync(file, { throwIfNoEntry: false });
    const isReachedDirectly =
      root?.isDirectory() && ancestors.every((stats) => !stats || stats.isDirectory());
    return isReachedDirectly && (!own || (own.isFile() && own.nlink === 1));
  });
  return isDrivePath(file) && isUnlinked === true;
}

function isAllowedStateFile(file: string, { deniedPaths }: ImageContext): boolean {
  return !isWithin(deniedPaths, file) && isUnlinkedToolchainStateFilePath(file);
}

function listProviders(image: ProcessImage, context: ImageContext): StateProvider[] {
  return providers.filter(
    (provider) => provider.kind === image.kind && provider.matchesToolchain(image, context),
  );
}
