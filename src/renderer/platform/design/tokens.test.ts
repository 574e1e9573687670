import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';

type Tokens = Record<string, string>;

function readThemes(): Record<'light' | 'dark', Tokens> {
  const css = readFileSync(`${import.meta.dirname}/tokens.css`, 'utf8');
  const [light, dark] = css
    .split('[data-theme=')
    .map((rules): Tokens =>
      Object.fromEntries(
        Array.from(rules.matchAll(/--([\w-]+): (#\w+);/g), ([, name, value]) => [name, value]),
      ),
    );
  return { light: light!, dark: dark! };
}

function luminance(colour: string): number {
  const [red, green, blue] = [1, 3, 5].map((start) => {
    const value = Number.parseInt(colour.slice(start, start + 2), 16) / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

function contrast(a: string, b: string): number {
  const [dark, light] = [luminance(a), luminance(b)].toSorted((x, y) => x - y);
  return (light! + 0.05) / (dark! + 0.05);
}

const surfaces = ['sunken', 'sidebar', 'canvas', 'raised'];
const pairs = [
  ...['ink', 'muted', 'faint', 'accent', 'danger'].flatMap((text) =>
    surfaces.map((surface) => [text, surface]),
  ),
  ...['red', 'orange', 'yellow', 'green', 'blue', 'purple', 'pink'].flatMap((tint) =>
    surfaces.map((surface) => [`tint-${tint}`, surface]),
  ),
  ...['keyword', 'string', 'number', 'name', 'comment'].map((part) => [`code-${part}`, 'sunken']),
  ...['accent', 'danger', 'warning', 'success'].map((tone) => [tone, `${tone}-soft`]),
  ...['accent', 'danger'].flatMap((tone) => [
    [`on-${tone}`, tone],
    [`on-${tone}`, `${tone}-hover`],
  ]),
] as [string, string][];

it.each(['light', 'dark'] as const)('keeps every text readable in the %s theme', (theme) => {
  const tokens = readThemes()[theme];
  const unreadable = pairs
    .map(([text, surface]) => ({ text, surface, ratio: contrast(tokens[text]!, tokens[surface]!) }))
    .filter(({ ratio }) => !(ratio >= 4.5));
  expect(unreadable).toEqual([]);
});
