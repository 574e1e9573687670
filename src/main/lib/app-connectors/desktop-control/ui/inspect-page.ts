import type { PageBox, PageRequest, PageResult } from './page-protocol.ts';

/**
 * Answers a request about the document that it runs in. It is serialised and runs apart from the page's own scripts, so
 * it may reference nothing outside itself.
 */
function inspectPage(request: PageRequest): PageResult {
  interface Known {
    element: Element;
    signature: string;
  }
  interface World {
    observations?: Map<string, Map<string, Known>>;
    aim?: { hasMissed: boolean; end: () => void };
  }
  const maxNameLength = 512;
  const maxAncestors = 6;
  const maxOptions = 50;
  const actionable =
    'a[href], button, input:not([type="hidden"]), textarea, select, summary, video, [contenteditable], [role], [tabindex]';
  const embedded = 'iframe, frame, object, embed, webview, [data-embedded-page]';
  const sensitiveWords =
    /password|passwd|secret|token|(?:api|access)[\s_-]*key|credential|one-time-code|密码|密钥|令牌|验证码/i;
  const typeRoles: Record<string, string> = {
    checkbox: 'checkbox',
    radio: 'radio',
    range: 'slider',
    number: 'spinbutton',
    button: 'button',
    submit: 'button',
    reset: 'button',
    image: 'button',
  };
  const untypedFields = new Set([...Object.keys(typeRoles), 'color', 'file', 'hidden']);
  untypedFields.delete('number');
  const world = globalThis as World;
  const observations = (world.observations ??= new Map());

  /** Returns the elements of the document and of its open shadow trees. */
  function findAll(selector: string, root: Document | ShadowRoot = document): Element[] {
    const inShadow = Array.from(root.querySelectorAll('*')).flatMap(({ shadowRoot }) =>
      shadowRoot ? findAll(selector, shadowRoot) : [],
    );
    return [...root.querySelectorAll(selector), ...inShadow];
  }

  function isEditable(element: Element): boolean {
    if (element instanceof HTMLInputElement) return !untypedFields.has(element.type);
    return (
      element instanceof HTMLTextAreaElement ||
      (element instanceof HTMLElement && element.isContentEditable)
    );
  }

  function textOf(element: Element | null): string {
    return (element instanceof HTMLElement ? element.innerText : element?.textContent) ?? '';
  }

  function nameOf(element: Element): string {
    const attribute = (name: string): string => element.getAttribute(name)?.trim() ?? '';
    const root = element.getRootNode() as Document | ShadowRoot;
    const ids = attribute('aria-labelledby').split(/\s+/).filter(Boolean);
    const labelled = ids.map((id) => textOf(root.getElementById(id)).trim()).join(' ');
    const isField =
      element instanceof HTMLInputElement ||
      element instanceof HTMLTextAreaElement ||
      element instanceof HTMLSelectElement;
    const labels = isField ? Array.from(element.labels ?? [], textOf).join(' ') : '';
    const placeholder = isEditable(element) ? attribute('placeholder') : '';
    const own = element === document.documentElement ? document.title : textOf(element);
    const candidates = [labelled, attribute('aria-label'), labels, attribute('alt')];
    const name = [...candidates, attribute('title'), placeholder, own].find((text) => text.trim());
    return (name ?? '').trim().slice(0, maxNameLength);
  }

  function roleOf(element: Element): string {
    const [explicit] = (element.getAttribute('role') ?? '').trim().split(/\s+/);
    if (explicit) return explicit.slice(0, 128);
    if (element === document.documentElement) return 'document';
    if (element instanceof HTMLButtonElement) return 'button';
    if (element instanceof HTMLAnchorElement) return 'link';
    if (element instanceof HTMLSelectElement) return element.multiple ? 'listbox' : 'combobox';
    if (element instanceof HTMLVideoElement) return 'video';
    if (element instanceof HTMLInputElement) return typeRoles[element.type] ?? 'textbox';
    return isEditable(element) ? 'textbox' : 'generic';
  }

  function isSensitive(element: Element): boolean {
    if (!isEditable(element)) return false;
    if (element instanceof HTMLInputElement && element.type === 'password') return true;
    const names = ['type', 'name', 'id', 'autocomplete', 'placeholder', 'aria-label'];
    const values = [...names, 'data-automation-id'].map((name) => element.getAttribute(name) ?? '');
    return sensitiveWords.test([nameOf(element), ...values].join(' '));
  }

  /** Returns the part of the element that the window shows, if any. */
  function visibleBox(element: Element): PageBox | undefined {
    const { left, top, right, bottom, width, height } = element.getBoundingClientRect();
    const isHidden =
      !element.isConnected ||
      width === 0 ||
      height === 0 ||
      element.closest('[hidden], [aria-hidden="true"]') !== null ||
      !element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    if (isHidden) return undefined;
    const [x, y] = [Math.max(left, 0), Math.max(top, 0)];
    const box = {
      x,
      y,
      width: Math.min(right, innerWidth) - x,
      height: Math.min(bottom, innerHeight) - y,
    };
    return box.width > 0 && box.height > 0 ? box : undefined;
  }

  function identify(element: Element): [string, string][] {
    const names = new Set(['id', 'role', 'aria-label', 'aria-labelledby', 'href', 'name', 'type']);
    return Array.from(element.attributes)
      .filter(({ name }) => name.startsWith('data-') || names.has(name))
      .map(({ name, value }): [string, string] => [name, value])
      .toSorted(([a], [b]) => (a < b ? -1 : 1));
  }

  function signatureOf(element: Element): string {
    const ancestors: unknown[] = [];
    let parent = element.parentElement;
    while (parent && parent !== document.body && ancestors.length < maxAncestors) {
      const attributes = identify(parent);
      const isItem = ['row', 'listitem', 'option'].includes(roleOf(parent));
      if (attributes.length > 0) {
        ancestors.push(isItem ? [attributes, textOf(parent).slice(0, 1024)] : [attributes]);
      }
      parent = parent.parentElement;
    }
    const own = [element.tagName, roleOf(element), nameOf(element), identify(element)];
    return JSON.stringify([...own, ancestors]);
  }

  function readState(element: Element) {
    const disabled = element.matches(':disabled, [aria-disabled="true"]');
    const pressed = element.getAttribute('aria-checked') ?? element.getAttribute('aria-selected');
    const isToggle =
      element instanceof HTMLInputElement && ['checkbox', 'radio'].includes(element.type);
    const sensitive = isSensitive(element);
    const hasValue = element instanceof HTMLSelectElement || (isEditable(element) && !sensitive);
    const value = 'value' in element ? String(element.value) : textOf(element);
    return {
      ...(hasValue && { value: value.slice(0, 2000) }),
      ...(isToggle && { checked: element.checked }),
      ...(!isToggle && pressed !== null && { checked: pressed === 'true' }),
      ...(disabled && { disabled }),
      ...(element.matches(':focus') && { focused: true }),
      ...(sensitive && { sensitive }),
      ...(element instanceof HTMLSelectElement && {
        options: Array.from(element.options, ({ label }) => label).slice(0, maxOptions),
      }),
    };
  }

  const readViewport = () => ({
    width: innerWidth,
    height: innerHeight,
    scroll_x: scrollX,
    scroll_y: scrollY,
  });
  const documentSignature = (): string => `${performance.timeOrigin} ${location.href}`;

  function observe(observation: string, refs: string[]): PageResult {
    const known = new Map<string, Known>();
    observations.set(observation, known);
    const found = [document.documentElement, ...findAll(actionable)].flatMap((element) => {
      const box = visibleBox(element);
      const isLayout = ['presentation', 'none'].includes(roleOf(element));
      return box && !isLayout ? [{ element, box }] : [];
    });
    const elements = found.slice(0, refs.length).map(({ element, box }, index) => {
      const ref = refs[index]!;
      known.set(ref, { element, signature: signatureOf(element) });
      return { ref, role: roleOf(element), name: nameOf(element), box, ...readState(element) };
    });
    const regions = findAll(embedded).flatMap((element) => {
      const box = visibleBox(element);
      return box ? [{ kind: element.tagName.toLowerCase(), box }] : [];
    });
    return {
      kind: 'observation',
      elements,
      viewport: readViewport(),
      truncated: found.length > elements.length,
      unsupported_regions: regions,
      signature: documentSignature(),
    };
  }

  /** Returns the element if it is still the one that was observed and can be used, or else the reason. */
  function find(target: { observation: string; ref: string }): Element | PageResult {
    const known = observations.get(target.observation)?.get(target.ref);
    if (!known?.element.isConnected || signatureOf(known.element) !== known.signature) {
      return { kind: 'error', code: 'UI_STALE_ELEMENT' };
    }
    const { element } = known;
    if (element.matches(':disabled, [aria-disabled="true"]')) {
      return { kind: 'error', code: 'UI_ELEMENT_DISABLED' };
    }
    element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
    return visibleBox(element) ? element : { kind: 'error', code: 'UI_ELEMENT_NOT_VISIBLE' };
  }

  function aim(element: Element): PageResult {
    const { x, y, width, height } = visibleBox(element)!;
    const point = { x: x + width / 2, y: y + height / 2 };
    const top = (element.getRootNode() as Document).elementFromPoint(point.x, point.y);
    const covered: PageResult = { kind: 'error', code: 'UI_ELEMENT_COVERED' };
    if (!top || !element.contains(top)) return covered;
    world.aim?.end();
    const types = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'];
    const state = { hasMissed: false, end: () => {} };
    const guard = (event: Event): void => {
      if (event.composedPath().includes(element)) return;
      // The page has changed under the pointer. What lies there now must not take the click.
      event.stopImmediatePropagation();
      event.preventDefault();
      if (event.type === 'pointerdown') state.hasMissed = true;
    };
    for (const type of types) addEventListener(type, guard, true);
    state.end = () => types.forEach((type) => removeEventListener(type, guard, true));
    // The user's own clicks must work again, whatever becomes of this one.
    setTimeout(state.end, 2000);
    world.aim = state;
    const opensFileDialog = element instanceof HTMLInputElement && element.type === 'file';
    return { kind: 'target', ...point, opens_file_dialog: opensFileDialog };
  }

  function select(element: Element, wanted: string): PageResult {
    const isList = element instanceof HTMLSelectElement;
    const options = isList ? Array.from(element.options) : [];
    const option = options.find(({ label, value }) => label === wanted || value === wanted);
    if (!option || option.disabled) return { kind: 'error', code: 'UI_ACTION_FAILED' };
    option.selected = true;
    for (const type of ['input', 'change'])
      element.dispatchEvent(new Event(type, { bubbles: true }));
    return { kind: 'done' };
  }

  function focus(element: Element): PageResult {
    if (!(element instanceof HTMLElement)) return { kind: 'error', code: 'UI_ACTION_FAILED' };
    element.focus();
    const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
    if (isField) element.select();
    else if (element.isContentEditable) getSelection()?.selectAllChildren(element);
    return { kind: 'done' };
  }

  switch (request.kind) {
    case 'observe':
      return observe(request.observation, request.refs);
    case 'release':
      observations.delete(request.observation);
      return { kind: 'done' };
    case 'metadata':
      return {
        kind: 'metadata',
        sensitive: findAll('input, textarea, [contenteditable]').some(isSensitive),
        uninspected_frames: findAll(embedded).length,
        viewport: readViewport(),
        signature: documentSignature(),
      };
    case 'confirm': {
      const hasMissed = world.aim?.hasMissed === true;
      world.aim?.end();
      world.aim = undefined;
      return hasMissed ? { kind: 'error', code: 'UI_ELEMENT_COVERED' } : { kind: 'done' };
    }
    case 'media_stop':
      for (const media of findAll('video, audio')) (media as HTMLMediaElement).pause();
      return { kind: 'done' };
    case 'aim':
    case 'focus':
    case 'select': {
      const element = find(request);
      if (!(element instanceof Element)) return element;
      if (request.kind === 'aim') return aim(element);
      return request.kind === 'select' ? select(element, request.option) : focus(element);
    }
  }
}

/** The name of the script world in which the inspection keeps what it has observed. */
export const inspectionWorld = 'desktop-control';

/** Returns the script that answers the request. */
export function createInspectionScript(request: PageRequest): string {
  // Some compilers leave calls to `__name` in the source of a function.
  return `((__name) => (${inspectPage.toString()})(${JSON.stringify(request)}))((value) => value)`;
}
