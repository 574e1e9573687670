import { expect, it } from 'vitest';
import { takeOutExports } from './early-exports.ts';

const names = (members: string) =>
  'function _export(e,n){for(var t in n)Object.defineProperty(e,t,{enumerable:true,get:' +
  `Object.getOwnPropertyDescriptor(n,t).get})}_export(exports,{${members}});`;

/** Runs the compiled code, and notes which exports have their value before it runs. */
function run(source: string, code: string) {
  const taken = takeOutExports({ code }, source);
  const exports: Record<string, unknown> = {};
  const early: string[] = [];
  const define = (_exports: object, members: object): void => {
    const all = Object.getOwnPropertyDescriptors(members);
    Object.defineProperties(exports, all);
    early.push(...Object.keys(all).filter((name) => 'value' in Reflect.get(all, name)));
  };
  // oxlint-disable-next-line typescript/no-implied-eval
  new Function('exports', 'require', taken.exports + taken.code)(exports, { exports: define });
  return { exports, early };
}

it('exports functions before the module runs, and everything else as it is at the moment', () => {
  const { exports, early } = run(
    'export function add() {}\nexport let count = 0;',
    `${names('get add(){return add},get count(){return t}')}let t=0;function add(){t+=1}`,
  );
  (exports.add as () => void)();
  expect([early, exports.count]).toEqual([['add'], 1]);
});

it('does not touch a class before the module has defined it', () => {
  const { exports, early } = run(
    'export class Counter {}',
    'Object.defineProperty(exports,"Counter",{enumerable:true,get:function(){return Counter}});class Counter{}',
  );
  expect([early, typeof exports.Counter]).toEqual([[], 'function']);
});
