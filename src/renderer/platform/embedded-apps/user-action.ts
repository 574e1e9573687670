/** `lib.dom.d.ts` does not have the field yet, and not every browser sets it. */
type FrameMessage = MessageEvent<unknown> & { userActivation?: UserActivation | null };

/**
 * Returns whether the user has just clicked or typed in the frame that sent the message. Until then the frame may
 * neither write in the user's name nor open anything.
 */
export function isUserAction(event: FrameMessage, frame: HTMLIFrameElement | null): boolean {
  const isInFrame = event.userActivation?.isActive;
  // Without the field, a click elsewhere in the window counts too if the frame has taken the focus since.
  return isInFrame ?? (document.activeElement === frame && navigator.userActivation.isActive);
}
