// Runs in the pages that the agent uses, apart from the page's own scripts. Finds and describes their elements.

if (!globalThis.pageTools) {
  const interactive = [
    'a[href]',
    'button',
    'input:not([type=hidden])',
    'select',
    'textarea',
    'summary',
    '[contenteditable=""]',
    '[contenteditable=true]',
    ...[
      'button',
      'link',
      'checkbox',
      'radio',
      'tab',
      'menuitem',
      'option',
      'switch',
      'textbox',
    ].map((role) => `[role=${role}]`),
  ].join(',');
  const notText = new Set(['SCRIPT', 'STYLE', 'NOSCRIPT', 'TEMPLATE']);

  /** The elements that the agent has seen. A reference ends with its document. */
  const elements = new Map();
  const references = new WeakMap();

  function referTo(element) {
    let reference = references.get(element);
    if (!reference) {
      reference = `e${elements.size + 1}`;
      references.set(element, reference);
      elements.set(reference, new WeakRef(element));
    }
    return reference;
  }

  function find(reference) {
    const element = elements.get(reference)?.deref();
    return element?.isConnected ? element : undefined;
  }

  /** Yields the elements in the order of the document, also those within components. */
  function* walk(root) {
    for (const element of root.children) {
      if (notText.has(element.tagName)) continue;
      yield element;
      if (element.shadowRoot) yield* walk(element.shadowRoot);
      yield* walk(element);
    }
  }

  const clean = (text) => (text ?? '').replaceAll(/\s+/g, ' ').trim();
  const shorten = (text, length = 200) =>
    text.length > length ? `${text.slice(0, length - 1)}…` : text;

  function nameOf(element) {
    const labelled = (element.getAttribute('aria-labelledby') ?? '')
      .split(/\s+/)
      .map((id) => id && element.getRootNode().getElementById?.(id)?.textContent)
      .join(' ');
    const isField = /^(INPUT|SELECT|TEXTAREA)$/.test(element.tagName);
    const isPlainButton = /^(submit|button|reset)$/.test(element.type ?? '');
    const candidates = [
      labelled,
      element.getAttribute('aria-label'),
      Array.from(element.labels ?? [], (label) => label.textContent).join(' '),
      isField ? isPlainButton && element.value : element.innerText,
      element.getAttribute('placeholder'),
      element.getAttribute('title'),
      element.getAttribute('alt') ?? element.querySelector?.('img[alt]')?.alt,
      isField && element.name,
    ];
    return shorten(candidates.map((text) => clean(text || '')).find(Boolean) ?? '');
  }

  function roleOf(element) {
    const role = element.getAttribute('role');
    if (role) return role;
    if (element.tagName === 'A') return 'link';
    if (element.tagName === 'SELECT') return 'list';
    if (element.tagName === 'TEXTAREA' || element.isContentEditable) return 'text field';
    if (element.tagName !== 'INPUT') return 'button';
    if (/^(submit|button|reset|image)$/.test(element.type)) return 'button';
    if (/^(checkbox|radio|file)$/.test(element.type)) return element.type;
    return element.type === 'text' ? 'text field' : `${element.type} field`;
  }

  function stateOf(element) {
    const states = [];
    if (element.disabled || element.getAttribute('aria-disabled') === 'true')
      states.push('disabled');
    if (element.checked || element.getAttribute('aria-checked') === 'true') states.push('checked');
    if (element.getAttribute('aria-expanded')) {
      states.push(element.getAttribute('aria-expanded') === 'true' ? 'open' : 'closed');
    }
    if (element.tagName === 'SELECT') {
      const options = Array.from(element.options, ({ text }) => clean(text));
      states.push(`chosen: "${clean(element.selectedOptions[0]?.text)}"`);
      states.push(`options: ${shorten(options.join(' | '), 400)}`);
    } else if (roleOf(element).endsWith('field') && element.value) {
      // The agent has no use for a password that the browser has filled in.
      states.push(element.type === 'password' ? 'filled in' : `value: "${shorten(element.value)}"`);
    }
    return states.length > 0 ? ` (${states.join(', ')})` : '';
  }

  const title = (element) => `${roleOf(element)} "${nameOf(element)}"`;

  function describe(element) {
    const target = element.tagName === 'A' ? ` -> ${shorten(element.href, 300)}` : '';
    return `[${referTo(element)}] ${title(element)}${stateOf(element)}${target}`;
  }

  const isShown = (element) =>
    element.checkVisibility({ visibilityProperty: true, opacityProperty: false });

  function textOf(root) {
    const pieces = [root === document ? (document.body?.innerText ?? '') : ''];
    for (const element of walk(root)) {
      if (!element.shadowRoot || !isShown(element)) continue;
      const own = [...element.shadowRoot.children].filter(({ tagName }) => !notText.has(tagName));
      pieces.push(own.map((child) => child.innerText ?? '').join('\n'));
    }
    return pieces
      .join('\n')
      .replaceAll(/[^\S\n]+/g, ' ')
      .replaceAll(/ ?\n ?/g, '\n')
      .replaceAll(/\n{3,}/g, '\n\n')
      .trim();
  }

  /** Returns the headings and everything that the user could operate, a line each. */
  function outline() {
    const lines = [];
    for (const element of walk(document)) {
      if (!isShown(element)) continue;
      if (/^H[1-6]$/.test(element.tagName) && nameOf(element)) {
        lines.push(`${'#'.repeat(Number(element.tagName[1]))} ${nameOf(element)}`);
      } else if (element.matches(interactive)) lines.push(describe(element));
    }
    return lines.join('\n');
  }

  function search(words) {
    const wanted = words.toLowerCase();
    const lines = [];
    for (const element of walk(document)) {
      if (!isShown(element)) continue;
      if (element.matches(interactive)) {
        if (describe(element).toLowerCase().includes(wanted)) lines.push(describe(element));
        continue;
      }
      const own = Array.from(element.childNodes, (node) => (node.nodeType === 3 ? node.data : ''));
      const isFound = clean(own.join(' ')).toLowerCase().includes(wanted);
      if (isFound && !element.closest(interactive)) {
        lines.push(`[${referTo(element)}] text "${shorten(clean(element.innerText))}"`);
      }
    }
    return lines.join('\n');
  }

  const isButton = (element) => /^(submit|button|reset|image)$/.test(element.type ?? '');

  /** A search only reads. A form that is nothing but a button can delete or order something. */
  function isSearch(form) {
    const fields = Array.from(form.elements).filter((field) => isShown(field) && !isButton(field));
    const isReading = (form.getAttribute('method') ?? 'get').toLowerCase() === 'get';
    return isReading && fields.length === 1 && /^(text|search)$/.test(fields[0].type);
  }

  /**
   * Says for the user what an action on the element does, and what the form holds that it sends, if any. Without a
   * reference, it is the element that has the focus.
   */
  function explain(reference, isEnter) {
    const element = reference ? find(reference) : document.activeElement;
    // What has the focus within a frame is known only there.
    if (!element || (!reference && /^I?FRAME$/.test(element.tagName))) return undefined;
    if (element === document.body) return { title: 'page' };
    const button = element.closest('button, input') ?? element;
    const submits = isEnter
      ? element.tagName === 'INPUT' || button.type === 'submit'
      : /^(submit|image)$/.test(button.type ?? '');
    const form = submits ? button.form : undefined;
    const shown = { title: title(element) };
    if (!form || isSearch(form)) return shown;
    const values = Array.from(form.elements, (field) => {
      if (!isShown(field) || isButton(field) || field.tagName === 'FIELDSET') return '';
      if (/^(checkbox|radio)$/.test(field.type)) return field.checked ? `✓ ${nameOf(field)}` : '';
      const chosen =
        field.tagName === 'SELECT' ? clean(field.selectedOptions[0]?.text) : field.value;
      return chosen ? `${nameOf(field)}: ${field.type === 'password' ? '•••' : chosen}` : '';
    });
    return { ...shown, sent: values.filter(Boolean).join('\n') };
  }

  /** Returns the element's centre within the window, after scrolling to it. Undefined if it is gone. */
  function locate(reference) {
    const element = find(reference);
    if (!element) return undefined;
    element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
    const { left, top, width, height } = element.getBoundingClientRect();
    const point = { x: left + width / 2, y: top + height / 2 };
    let hit = document.elementFromPoint(point.x, point.y);
    while (hit?.shadowRoot?.elementFromPoint(point.x, point.y)) {
      const inner = hit.shadowRoot.elementFromPoint(point.x, point.y);
      if (inner === hit) break;
      hit = inner;
    }
    const isReachable =
      width > 0 && (hit === element || element.contains(hit) || element.control === hit);
    return { ...point, isReachable, title: title(element) };
  }

  function clickDirectly(reference) {
    find(reference)?.click();
  }

  /** Prepares a field for typing. A list takes the option at once. */
  function focusField(reference, text, keepsText) {
    const element = find(reference);
    if (!element) return undefined;
    element.scrollIntoView({ block: 'center', behavior: 'instant' });
    if (element.tagName === 'SELECT') {
      const wanted = clean(text).toLowerCase();
      const option = [...element.options].find(
        ({ text: label, value }) => clean(label).toLowerCase() === wanted || value === text,
      );
      if (!option) return { problem: `There is no option "${text}" in ${describe(element)}` };
      element.value = option.value;
      element.dispatchEvent(new Event('input', { bubbles: true }));
      element.dispatchEvent(new Event('change', { bubbles: true }));
      return { isDone: true, title: title(element) };
    }
    if (element.disabled || element.readOnly)
      return { problem: `${describe(element)} cannot be changed` };
    const isField = 'value' in element && 'select' in element;
    if (!isField && !element.isContentEditable)
      return { problem: `${describe(element)} takes no text` };
    element.focus();
    if (isField) {
      const end = element.value.length;
      if (!keepsText) element.select();
      else if (element.selectionStart !== null) element.setSelectionRange(end, end);
    } else {
      const selection = getSelection();
      selection.selectAllChildren(element);
      if (keepsText) selection.collapseToEnd();
    }
    return { title: title(element) };
  }

  globalThis.pageTools = {
    text: () => textOf(document),
    outline,
    search,
    locate,
    clickDirectly,
    focusField,
    explain,
    /** An element that is gone has no state. */
    state: (reference) => (find(reference) ? stateOf(find(reference)) : ''),
    scroll(direction) {
      const step = innerHeight * 0.85;
      const target = { up: scrollY - step, down: scrollY + step, top: 0 }[direction];
      scrollTo({ top: target ?? document.documentElement.scrollHeight, behavior: 'instant' });
      const end = document.documentElement.scrollHeight - innerHeight;
      return end <= 0 ? 100 : Math.round((scrollY / end) * 100);
    },
  };
}
