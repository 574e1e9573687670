type Child = Node | string | undefined;

export interface DialogKit {
  element: <Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    properties?: Partial<HTMLElementTagNameMap[Tag]>,
    ...children: Child[]
  ) => HTMLElementTagNameMap[Tag];
  icon(name: 'folder' | 'file' | 'up'): SVGElement;
  /** Shows a modal dialog over the page. It settles with what `finish` gets, or `cancelled` on Escape. */
  open<Result>(options: {
    cancelled: Result;
    role?: 'dialog' | 'alertdialog';
    fill: (dialog: HTMLDialogElement, finish: (result: Result) => void) => void;
  }): Promise<Result>;
}

/**
 * Creates the helpers that draw dialogs. This function is serialised for pages and may reference nothing outside
 * itself.
 */
export function createDialogKit(): DialogKit {
  // The dialog uses the page's colours and font where the page defines these variables.
  const style = `
    dialog { --back: var(--raised, Canvas); --text: var(--ink, CanvasText); --main: var(--accent, #2563eb);
      --on-main: var(--on-accent, #fff); --edge: color-mix(in srgb, var(--text) 18%, transparent);
      box-sizing: border-box; max-width: min(760px, 92vw); padding: 20px; border: 0;
      border-radius: 12px; background: var(--back); color: var(--text);
      font: 14px/1.45 var(--default-font-family, system-ui, sans-serif);
      box-shadow: 0 0 0 1px color-mix(in srgb, var(--text) 8%, transparent), 0 8px 28px #0003; }
    dialog[role=alertdialog] { max-width: min(440px, 92vw); }
    dialog::backdrop { background: var(--scrim, #0005); }
    h1 { margin: 0 0 8px; font-size: 16px; font-weight: 600; }
    p { margin: 0 0 8px; white-space: pre-wrap; overflow-wrap: anywhere; }
    .quiet { color: color-mix(in srgb, var(--text) 70%, var(--back)); }
    .row { display: flex; gap: 8px; align-items: center; }
    .end { display: flex; flex-direction: row-reverse; flex-wrap: wrap; gap: 8px; margin-top: 16px; }
    button, input, select { box-sizing: border-box; height: 32px; padding: 0 12px; font: inherit;
      color: inherit; background: none; border-radius: 8px; border: 1px solid var(--edge); }
    button { font-weight: 500; }
    button:hover { background: color-mix(in srgb, var(--text) 5%, transparent); }
    button.main { background: var(--main); border-color: transparent; color: var(--on-main); }
    button.main:hover { background: color-mix(in srgb, var(--main) 88%, var(--text)); }
    button:disabled { opacity: 0.5; }
    :focus-visible { outline: 2px solid var(--main); outline-offset: 1px; }
    dialog:focus-visible { outline: none; }
    .files { display: grid; grid-template-columns: 150px 1fr; gap: 12px; margin: 12px 0; }
    .places { display: flex; flex-direction: column; gap: 2px; }
    .places button { border: 0; font-weight: inherit; text-align: left; }
    .list { height: min(340px, 45vh); width: min(540px, 62vw); margin: 0; padding: 4px; overflow: auto;
      border-radius: 8px; border: 1px solid var(--edge); }
    .list > div { display: flex; gap: 12px; padding: 5px 8px; border-radius: 6px; cursor: default;
      user-select: none; white-space: nowrap; }
    .list span:first-child { flex: 1; overflow: hidden; text-overflow: ellipsis; }
    .list [aria-selected=true] { background: var(--main); color: var(--on-main); }
    .list [aria-selected=true] .quiet { color: inherit; }
    .list [aria-disabled=true] { color: color-mix(in srgb, var(--text) 50%, var(--back)); }
    .list [aria-disabled=true] .quiet { color: inherit; }
    svg { width: 16px; height: 16px; vertical-align: -3px; fill: none; stroke: currentColor;
      stroke-width: 2; stroke-linecap: round; stroke-linejoin: round; }
    .list svg { margin-right: 8px; }
    @media (max-width: 640px) {
      .files { grid-template-columns: minmax(0, 1fr); }
      .places { flex-flow: row wrap; }
      .list { box-sizing: border-box; width: auto; }
    }
    .wide { flex: 1; min-width: 0; }`;

  const element: DialogKit['element'] = (tag, properties, ...children) => {
    const made = Object.assign(document.createElement(tag), properties);
    made.append(...children.filter((child) => child !== undefined));
    return made;
  };

  const iconPaths = {
    folder: 'M3 6a2 2 0 0 1 2-2h4l2 3h8a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z',
    file: 'M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8zm0 0v5h5',
    up: 'M12 19V5m-6 6 6-6 6 6',
  };

  return {
    element,
    icon(name) {
      const namespace = 'http://www.w3.org/2000/svg';
      const icon = document.createElementNS(namespace, 'svg');
      icon.setAttribute('viewBox', '0 0 24 24');
      icon.ariaHidden = 'true';
      icon
        .appendChild(document.createElementNS(namespace, 'path'))
        .setAttribute('d', iconPaths[name]);
      return icon;
    },
    open: ({ cancelled, role = 'dialog', fill }) =>
      new Promise((resolve) => {
        const host = element('div');
        const dialog = element('dialog', { role });
        let result = cancelled;
        fill(dialog, (chosen) => {
          result = chosen;
          dialog.close();
        });
        dialog.ariaLabel ??= dialog.querySelector('h1')?.textContent ?? null;
        dialog.addEventListener('close', () => {
          host.remove();
          resolve(result);
        });
        // Neither the page's styles nor its key handlers reach into the dialog.
        dialog.addEventListener('keydown', (event) => {
          event.stopPropagation();
          if (event.key !== 'Escape' || event.isComposing) return;
          // A dialog of the page may have prevented the default action while capturing the key.
          event.preventDefault();
          dialog.close();
        });
        host
          .attachShadow({ mode: 'open' })
          .append(element('style', { textContent: style }), dialog);
        document.documentElement.append(host);
        // The next keys are meant for the frame, even if it has opened the dialog. They must confirm nothing.
        if (document.documentElement.hasAttribute('data-user-in-frame')) {
          for (const field of dialog.querySelectorAll('[autofocus]'))
            field.removeAttribute('autofocus');
          dialog.autofocus = true;
        }
        dialog.showModal();
      }),
  };
}
