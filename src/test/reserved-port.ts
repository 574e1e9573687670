import { Server } from 'node:net';
import { onTestFinished, vi } from 'vitest';

/** Refuses the next `listen`, like a system that has reserved the port for itself. */
export function refuseNextPort(): void {
  const listen = vi.spyOn(Server.prototype, 'listen');
  onTestFinished(() => listen.mockRestore());
  listen.mockImplementationOnce(function (this: Server) {
    const refusal = Object.assign(new Error('listen EACCES'), { code: 'EACCES' });
    process.nextTick(() => this.emit('error', refusal));
    return this;
  });
}
