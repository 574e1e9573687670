import { Socket } from 'node:net';
import { isRecord } from '#shared/json.ts';
import { FramePeer } from '../frames.ts';

/** Calls the functions that `/app/attacks.js` exports. */
const { attacks } = (await import(process.argv[2]!)) as {
  attacks: Record<string, (input: unknown) => unknown>;
};
const host = new FramePeer(new Socket({ fd: 3 }), {
  answer: (method, input) => attacks[method]?.(input),
  onBroken: () => process.exit(1),
});
Object.assign(globalThis, {
  callHost: (method: string, input: unknown) => host.call(method, isRecord(input) ? input : null),
});
