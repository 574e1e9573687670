import type { GuestViewAction } from '#shared/guest-view.ts';

type Action<Type extends GuestViewAction['type']> = Extract<GuestViewAction, { type: Type }>;

type Modifiers = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>;

const buttons = ['left', 'middle', 'right', 'back', 'forward'] as const;
const pointerKinds = {
  pointerdown: 'mousePressed',
  pointerup: 'mouseReleased',
  pointermove: 'mouseMoved',
} as const;
const lineHeight = 40;

function readModifiers({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): number {
  return Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
}

export function toPointerAction(
  event: PointerEvent,
  box: Pick<DOMRect, 'left' | 'top'>,
  clickCount: number,
): Action<'pointer'> {
  return {
    type: 'pointer',
    kind: pointerKinds[event.type as keyof typeof pointerKinds],
    x: event.clientX - box.left,
    y: event.clientY - box.top,
    button: buttons[event.button] ?? 'none',
    buttons: event.buttons,
    clickCount,
    modifiers: readModifiers(event),
  };
}

export function toWheelAction(
  event: WheelEvent,
  box: Pick<DOMRect, 'left' | 'top' | 'height'>,
): Action<'wheel'> {
  const unit = [1, lineHeight, box.height][event.deltaMode] ?? 1;
  return {
    type: 'wheel',
    x: event.clientX - box.left,
    y: event.clientY - box.top,
    deltaX: event.deltaX * unit,
    deltaY: event.deltaY * unit,
    modifiers: readModifiers(event),
  };
}

/** Returns undefined for keys that the browser has to turn into text or a paste first. */
export function toKeyAction(event: KeyboardEvent): Action<'key'> | undefined {
  const { key, code, keyCode, location, repeat: isRepeat } = event;
  if (event.isComposing || keyCode === 229 || key === 'Dead' || isPaste(event)) return undefined;
  const isShortcut = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph');
  const typed = key === 'Enter' ? '\r' : Array.from(key).length === 1 ? key : undefined;
  return {
    type: 'key',
    kind: event.type === 'keyup' ? 'up' : 'down',
    key,
    code,
    keyCode,
    location,
    text: isShortcut || event.type === 'keyup' ? undefined : typed,
    isRepeat,
    modifiers: readModifiers(event),
  };
}

function isPaste({ key, code, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
  return ((ctrlKey || metaKey) && code === 'KeyV') || (shiftKey && key === 'Insert');
}

export async function toPasteAction(data: DataTransfer): Promise<Action<'paste'>> {
  const text = data.getData('text/plain') || undefined;
  const html = data.getData('text/html') || undefined;
  const picture = Array.from(data.files).find(({ type }) => type === 'image/png');
  const image = picture && new Uint8Array(await picture.arrayBuffer());
  return { type: 'paste', text, html, image };
}

/** Reads the clipboard for a paste that no key has started. */
export async function readClipboard(): Promise<Action<'paste'>> {
  const action: Action<'paste'> = { type: 'paste' };
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      const blob = await item.getType(type);
      if (type === 'text/plain') action.text = await blob.text();
      if (type === 'text/html') action.html = await blob.text();
      if (type === 'image/png') action.image = new Uint8Array(await blob.arrayBuffer());
    }
  }
  return action;
}
