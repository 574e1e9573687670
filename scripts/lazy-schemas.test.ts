import { expect, it } from 'vitest';
import * as zod from 'zod';
import { buildSchemasAtFirstUse } from './lazy-schemas.ts';

interface Module {
  exports: Record<string, never>;
  /** The names of the schemas that were built, in order. */
  built: string[];
  inputs: (() => zod.ZodType)[];
}

/** Runs a module as the built application does. Its schemas say when they are built. */
function run(source: string): Module {
  const built: string[] = [];
  const inputs: (() => zod.ZodType)[] = [];
  const named = (name: string) => {
    built.push(name);
    return zod.object({ [name]: zod.string() });
  };
  const code = buildSchemasAtFirstUse(`import * as z from 'zod';${source}`).replace(/^.*?;/, '');
  const exports = {};
  const require = { parser: (build: () => zod.ZodType) => inputs.push(build) };
  const z = { ...zod, named };
  // oxlint-disable-next-line typescript/no-implied-eval
  new Function('z', 'exports', 'require', code)(z, exports, require);
  return { exports, built, inputs };
}

it('builds each schema once, when something first uses it', () => {
  const { exports, built } = run(`
    const name = z.named('name');
    export const person = z.array(name);
    export const unused = name.extend({});
    exports.parse = (value) => person.safeParse(value).success;`);
  expect(built).toEqual([]);
  const parse = exports.parse as unknown as (value: unknown) => boolean;
  expect([parse([{ name: 'Ann' }]), parse([{}])]).toEqual([true, false]);
  expect(exports.person).toBe(exports.person);
  expect(built).toEqual(['name']);
});

it('leaves properties, types and other variables of the same name alone', () => {
  const { exports } = run(`
    const size = z.named('size');
    const color = z.named('color');
    exports.result = [{ size }.size === size, { size: 1 }.size, ((color) => color)(2), color.shape !== undefined];`);
  expect(exports.result).toEqual([true, 1, 2, true]);
  const typed = "import * as z from 'zod';\nconst a = z.string();\ntype A = z.infer<typeof a>;";
  expect(buildSchemasAtFirstUse(typed)).toContain('z.infer<typeof a>');
});

it('builds the input of a procedure at its first call', () => {
  const { built, inputs } = run(`
    const procedure = { input: () => {} };
    procedure.input(z.named('request').partial());`);
  expect(built).toEqual([]);
  expect(inputs[0]!().safeParse({}).success).toBe(true);
});

it('keeps every line where it was', () => {
  const source = `import * as z from 'zod';
export const a: z.ZodType<string> =
  z.string();
throw new Error('line 4');`;
  expect(buildSchemasAtFirstUse(source).split('\n')[3]).toBe("throw new Error('line 4');");
});
