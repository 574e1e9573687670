/** `lib.dom.d.ts` does not have the field yet, and not every browser sets it. */
type FrameMessage = MessageEvent<unknown> & { userActivation?: UserActivation | null };

/**
 * Returns whether the user is writing in a message box. Nobody else may then change the text, which the next key can send.
 */
export function isUserWriting(): boolean {
  const { activeElement } = document;
  return activeElement instanceof HTMLTextAreaElement && activeElement.value !== '';
}

/**
 * Returns whether the user has just clicked or typed in the frame that sent the message, and is still there. Until then the frame may
 * neither write in the user's name nor open anything.
 */
export function isUserAction(event: FrameMessage, frame: HTMLIFrameElement | null): boolean {
  if (isUserWriting()) return false;
  const isInFrame = event.userActivation?.isActive;
  // Without the field, a click elsewhere in the window counts too if the frame has taken the focus since.
  return isInFrame ?? (document.activeElement === frame && navigator.userActivation.isActive);
}
