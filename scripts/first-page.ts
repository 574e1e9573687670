import { execFile } from 'node:child_process';
import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import type { Plugin, Rolldown } from 'vite';

type Bundle = Rolldown.OutputBundle;
type Chunk = Rolldown.OutputChunk;

const root = path.resolve(import.meta.dirname, '..');

/** Returns the scripts that run before the first page is complete, with its texts in English. */
function listScripts(bundle: Bundle): Chunk[] {
  const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
  const found = new Set<Chunk>();
  const add = (chunk: Chunk | undefined): void => {
    if (!chunk || found.has(chunk)) return;
    found.add(chunk);
    for (const name of chunk.imports) add(chunks.find(({ fileName }) => fileName === name));
  };
  for (const module of ['/renderer/index.html', '/locale/catalogs/en.ts']) {
    const script = chunks.find(({ facadeModuleId }) => facadeModuleId?.endsWith(module));
    if (!script) throw new Error(`The build has no script for ${module}`);
    add(script);
  }
  return [...found];
}

/**
 * Puts the start screen into the main window's page. Its script, `public/start-screen.js`, loads and runs the page's own
 * code when the browser has drawn it.
 */
export function startScreen(): Plugin {
  let drawing: Promise<string> | undefined;
  return {
    name: 'start-screen',
    apply: 'build',
    buildStart() {
      const program = ['--import', 'tsx', path.join(root, 'scripts/draw-start-screen.tsx')];
      const env = { ...process.env, NODE_ENV: 'production' };
      drawing = promisify(execFile)(process.execPath, program, { cwd: root, env }).then(
        ({ stdout }) => stdout,
      );
      // `transformIndexHtml` reports a failure.
      drawing.catch(() => {});
    },
    transformIndexHtml: {
      order: 'post',
      async handler(html, { filename, bundle = {} }) {
        if (!filename.endsWith('/index.html')) return html;
        const script = /<script type="module" crossorigin src="([^"]+)"><\/script>/;
        if (!script.test(html)) throw new Error('The main window’s page has no script');
        const font = Object.keys(bundle).find((name) => /\/inter-latin-(?!ext-)/.test(name));
        if (!font) throw new Error('The main window’s page has no font');
        const screens = await drawing!;
        const scripts: string[] = [];
        return html
          .replace(script, '<link id="page-code" rel="modulepreload" crossorigin href="$1">')
          .replaceAll(/ *(<link [^>]*rel="modulepreload"[^>]*>)\n?/g, (_line, link: string) => {
            scripts.push(link);
            return '';
          })
          .replace('<!-- font -->', `<link id="font" as="font" crossorigin href="./${font}" />`)
          .replace('<!-- start screen -->', () => {
            return `<template id="page-scripts">${scripts.join('')}</template>${screens}`;
          });
      },
    },
  };
}

const budget = 350;
const acceptedSizes = path.join(root, 'scripts/first-page-sizes.json');

/**
 * Reports the compressed size of the first page's scripts in kB, and what has grown since the sizes in
 * `first-page-sizes.json`. Fails the build above the budget.
 */
export function firstPageSize(): Plugin {
  return {
    name: 'first-page-size',
    apply: 'build',
    async writeBundle({ dir }, bundle) {
      const sizes = measureParts(listScripts(bundle));
      const total = Math.round(Object.values(sizes).reduce((sum, size) => sum + size, 0));
      const rounded = Object.entries(sizes)
        .map(([part, size]) => [part, Math.round(size)] as const)
        .filter(([, size]) => size > 0)
        .toSorted(([a], [b]) => a.localeCompare(b));
      const report = path.join(dir!, '../first-page-sizes.json');
      await writeFile(report, `${JSON.stringify(Object.fromEntries(rounded), null, 2)}\n`);

      const accepted = JSON.parse(await readFile(acceptedSizes, 'utf8')) as Record<string, number>;
      const grown = rounded
        .map(([part, size]) => ({ part, size, growth: size - (accepted[part] ?? 0) }))
        .filter(({ growth }) => growth > 0)
        .toSorted((a, b) => b.growth - a.growth)
        .map(({ part, size, growth }) => `  ${part}: ${size} kB (+${growth})`);
      const lines = [`The first page loads ${total} of at most ${budget} kB of scripts.`];
      if (grown.length > 0) lines.push('These parts of it have grown:', ...grown);
      if (total <= budget) {
        this.info(lines.join('\n'));
        return;
      }
      const advice = `Load what it does not show at once with lazy(). To accept the sizes, copy ${path.relative(root, report)} to scripts/.`;
      this.error([...lines, advice].join('\n'));
    },
  };
}

/** Returns the size of each feature, shared folder and package. A module's share of its script is that of its code. */
function measureParts(scripts: readonly Chunk[]): Record<string, number> {
  const sizes: Record<string, number> = {};
  for (const { code, modules } of scripts) {
    const compressed = gzipSync(code).length / 1000;
    const entries = Object.entries(modules);
    const length = entries.reduce((sum, [, module]) => sum + module.renderedLength, 0);
    for (const [id, { renderedLength }] of entries) {
      const part = partOf(id);
      sizes[part] = (sizes[part] ?? 0) + (compressed * renderedLength) / length;
    }
  }
  return sizes;
}

function partOf(id: string): string {
  const [, name] = /.*\/node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(id) ?? [];
  if (name) return name;
  const file = path.relative(root, id.replace(/^\0/, ''));
  return (
    /^src\/(?:renderer\/(?:features|platform)|shared)\/[^/.]+(?=\/)/.exec(file)?.[0] ?? 'other'
  );
}
