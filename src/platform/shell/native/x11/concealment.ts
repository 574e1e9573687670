import type { Shape, XEvent } from 'x11';
import type { Dispose } from '#shared/async/disposable.ts';
import type { X11Connection } from './x11-display.ts';

const structureEvents = 0x80000;
const propertyEvents = 0x400000;
const wmClass = 67;
export const wmHints = 35;

/**
 * Makes the windows that the program opens from now on invisible and keeps the focus where it is, until
 * `X11Window.show` shows them. The browser itself can open a window only in front of all others.
 */
export async function concealNewWindows(
  connection: X11Connection,
  className: string,
): Promise<Dispose> {
  const { root } = connection;
  const motifHints = await connection.atom('_MOTIF_WM_HINTS');
  const shape = await connection.ask<Shape>((client, reply) => client.require('shape', reply));
  /** The new windows. The value is true for those of the browser. */
  const windows = new Map<number, boolean>();

  const hasFrame = async (window: number): Promise<boolean> => {
    const hints = await connection.readProperty(window, '_MOTIF_WM_HINTS');
    const decorations = 8;
    return hints.length <= decorations || hints.readUInt32LE(decorations) !== 0;
  };
  const check = async (window: number): Promise<void> => {
    if (!windows.get(window)) {
      const names = await connection.readProperty(window, 'WM_CLASS');
      if (!names.toString().split('\0').includes(className) || windows.get(window)) return;
      windows.set(window, true);
      connection.tell((client) => {
        client.ChangeProperty(0, window, wmHints, wmHints, 32, [1, 0, 0, 0, 0, 0, 0, 0, 0]);
        shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, window, 0, 0, []);
      });
    }
    // The browser asks for a frame shortly before it shows the window.
    if (await hasFrame(window)) setFrame(connection, window, { motifHints, isFramed: false });
  };
  const receive = ({ name, wid = 0, atom = 0, parent, overrideRedirect }: XEvent): void => {
    const isNew = name === 'CreateNotify' && parent === root && !overrideRedirect;
    if (isNew) {
      windows.set(wid, false);
      const attributes = { eventMask: propertyEvents };
      connection.tell((client) => client.ChangeWindowAttributes(wid, attributes));
    }
    const isNamed = name === 'PropertyNotify' && [wmClass, motifHints].includes(atom);
    if (!isNew && !(isNamed && windows.has(wid))) return;
    check(wid).catch(() => {
      // The window has closed already.
    });
  };

  connection.client.on('event', receive);
  connection.tell((client) => client.ChangeWindowAttributes(root, { eventMask: structureEvents }));
  return () => {
    connection.client.off('event', receive);
    connection.tell((client) => client.ChangeWindowAttributes(root, { eventMask: 0 }));
  };
}

/** Asks the window manager to draw a frame around the window, or none. */
export function setFrame(
  connection: X11Connection,
  window: number,
  { motifHints, isFramed }: { motifHints: number; isFramed: boolean },
): void {
  const onlyDecorations = 2;
  const values = [onlyDecorations, 0, isFramed ? 1 : 0, 0, 0];
  connection.tell((client) => client.ChangeProperty(0, window, motifHints, motifHints, 32, values));
}
