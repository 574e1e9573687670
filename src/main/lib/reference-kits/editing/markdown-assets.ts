import { destination, markdownEmbeddedAssets, syntaxIndex } from '../downloads/markdown-assets.ts';
import { assetPath } from '../asset-paths.ts';
import { ReferenceKitCreateError, ReferenceKitEditError } from './errors.ts';

/** A place in a text that names a file: a picture, a video or a link. */
interface AssetReference {
  start: number;
  end: number;
  url: string;
  /** What a reference-style picture needs around an address of its own. */
  prefix?: string;
  suffix?: string;
  /** A link may lead to something else than a file of the kit. */
  isLink?: boolean;
}

interface ResolveOptions {
  /** Admits "./assets/…". */
  allowDotRelative?: boolean;
}

/** Returns the references of a personal kit's text that name a local file, in the order of the text. */
export function personalMarkdownPaths(markdown: string): AssetReference[] {
  const embedded: AssetReference[] = markdownEmbeddedAssets(markdown);
  const { hidden, brackets } = syntaxIndex(markdown);
  const links = Array.from(brackets).flatMap(([open, close]): AssetReference[] => {
    if (markdown[open - 1] === '!' || markdown[close + 1] !== '(' || hidden[open]) return [];
    const target = destination(markdown, close + 2);
    return target.invalid ? [] : [{ ...target, isLink: true }];
  });
  return [...embedded, ...links]
    .filter(({ url }) => isLocalReference(url))
    .toSorted((a, b) => a.start - b.start);
}

/** Returns whether an address is a path, and neither a web address nor a place in the text itself. */
function isLocalReference(url: string): boolean {
  return url !== '' && !/^(?:#|\/\/|[a-z][a-z\d+.-]+:)/i.test(url);
}

/**
 * Returns the path of the kit's file that a reference names, without its query and fragment, or undefined if it names no
 * local file. Throws a `TypeError` if the reference leads out of the kit's files.
 */
export function resolvePersonalMarkdownAssetPath(
  url: string,
  { allowDotRelative = false }: ResolveOptions = {},
): string | undefined {
  if (!isLocalReference(url)) return undefined;
  const path = decode(url.replace(/[?#].*$/s, ''));
  const resolved = assetPath(allowDotRelative ? path.replace(/^(?:\.\/)+/, '') : path);
  if (!resolved) throw new TypeError('Unsafe local reference');
  return resolved;
}

function decode(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

interface RewriteOptions extends ResolveOptions {
  /** Leaves a reference as it is if its file keeps its path. */
  preserveUnchangedTargets?: boolean;
}

/**
 * Replaces the paths of a text through `mapping`, which leads from old to new ones. Throws `invalid_input` for a reference
 * to a file that the mapping lacks.
 */
export function rewritePersonalMarkdownAssets(
  markdown: string,
  mapping: ReadonlyMap<string, string>,
  { allowDotRelative, preserveUnchangedTargets }: RewriteOptions = {},
): string {
  let result = '';
  let position = 0;
  for (const reference of personalMarkdownPaths(markdown)) {
    const { start, end, url, prefix = '', suffix = '', isLink } = reference;
    const old = findMappedPath(url, mapping, { allowDotRelative });
    const target = mapping.get(old ?? '');
    if (old === undefined || target === undefined) {
      if (isLink) continue;
      const message = `The text refers to a file that is not among the assets: ${url}`;
      throw new ReferenceKitCreateError('invalid_input', message);
    }
    if (preserveUnchangedTargets && target === old) continue;
    // The name of a file outside the kit can hold these characters too.
    const isWholePath = old === url || old === decode(url);
    const [rest = ''] = (!isWholePath && /[?#].*$/s.exec(url)) || [];
    result += markdown.slice(position, start) + prefix + target + rest + suffix;
    position = end;
  }
  return result + markdown.slice(position);
}

/** The mapping may also name files outside the kit, as the agent has given them. */
function findMappedPath(
  url: string,
  mapping: ReadonlyMap<string, string>,
  options: ResolveOptions,
): string | undefined {
  const whole = [url, decode(url), decode(url.replace(/[?#].*$/s, ''))];
  const given = whole.find((path) => mapping.has(path));
  if (given !== undefined) return given;
  try {
    return resolvePersonalMarkdownAssetPath(url, options);
  } catch {
    return undefined;
  }
}

/**
 * Checks the text and the covers of a draft against the files that it has. Throws an error that names the first mistake and
 * its place, so that the agent can correct it.
 */
export function validateEditMarkdown(
  { markdown, covers }: { markdown: string; covers: readonly string[] },
  assetPaths: readonly string[],
): void {
  const known = new Set(assetPaths);
  const fail = (message: string): never => {
    throw new ReferenceKitEditError('invalid_input', { field: 'markdown', message });
  };
  for (const { start, url, isLink } of personalMarkdownPaths(markdown)) {
    const place = Buffer.byteLength(markdown.slice(0, start));
    let path: string | undefined;
    try {
      path = resolvePersonalMarkdownAssetPath(url, { allowDotRelative: true });
    } catch {
      if (!isLink) fail(`Unsafe local reference at byte ${place}: ${url}`);
    }
    if (path !== undefined && !known.has(path)) fail(`Missing asset ${path} at byte ${place}.`);
  }
  for (const [position, cover] of covers.entries()) {
    if (known.has(cover)) continue;
    throw new ReferenceKitEditError('invalid_input', {
      field: `covers.${position}`,
      message: `Missing draft asset: ${cover}`,
    });
  }
}
