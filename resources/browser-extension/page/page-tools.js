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

  /** Returns the text of a label without what the field in it holds, such as the options of a list. */
  function readLabel(label) {
    const copy = label.cloneNode(true);
    for (const field of copy.querySelectorAll('select, textarea')) field.remove();
    return copy.textContent;
  }

  function nameOf(element) {
    const labelled = (element.getAttribute('aria-labelledby') ?? '')
      .split(/\s+/)
      .map((id) => id && element.getRootNode().getElementById?.(id)?.textContent)
      .join(' ');
    const isInput = /^(INPUT|SELECT|TEXTAREA)$/.test(element.tagName);
    const isPlainButton = /^(submit|button|reset)$/.test(element.type ?? '');
    const candidates = [
      labelled,
      element.getAttribute('aria-label'),
      Array.from(element.labels ?? [], readLabel).join(' '),
      isInput ? isPlainButton && element.value : element.innerText,
      element.getAttribute('placeholder'),
      element.getAttribute('title'),
      element.getAttribute('alt') ?? element.querySelector?.('img[alt]')?.alt,
      isInput && element.name,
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

  const isField = (element) =>
    /^(INPUT|SELECT|TEXTAREA)$/.test(element.tagName) || element.isContentEditable;

  function valueOf(field) {
    if (field.tagName === 'SELECT') return clean(field.selectedOptions[0]?.text);
    return field.isContentEditable ? clean(field.innerText) : field.value;
  }

  /**
   * Returns the fields that the element sends, or undefined if it sends nothing. A page can also send by script, so a
   * button outside a form counts for the fields outside of forms in the same part of the page.
   */
  function findSent(element, isEnter) {
    const button = element.closest('button, input, [role=button]') ?? element;
    const isSubmit = /^(submit|image)$/.test(button.type ?? '');
    // In the text field of a chat, too, this key sends.
    const submits = isEnter
      ? (isField(element) && element.tagName !== 'SELECT') || button.type === 'submit'
      : isSubmit || button.matches('[type=button], [role=button]');
    if (!submits || button.matches('[aria-expanded], [aria-haspopup], [aria-pressed]'))
      return undefined;
    const { form = null } = button;
    const part = button.closest('dialog, [role=dialog], header, nav, aside, footer');
    const all = form ? Array.from(form.elements) : Array.from(walk(part ?? document));
    const fields = all.filter(
      (field) =>
        isField(field) && isShown(field) && !isButton(field) && (field.form ?? null) === form,
    );
    // A search only reads.
    const isReading = (form?.getAttribute('method') ?? 'get').toLowerCase() === 'get';
    const isSearch = fields.length === 1 && /^(text|search)$/.test(fields[0].type);
    if (isReading && isSearch) return undefined;
    const isWritten = (field) => !/^(select|checkbox|radio)/.test(field.type) && valueOf(field);
    // A form that is nothing but a button can delete or order something.
    const isSent = form
      ? fields.length > 0 || isSubmit
      : fields.some((field) => isWritten(field) || (isEnter && field === element));
    return isSent ? fields : undefined;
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
    const shown = { title: title(element) };
    const fields = findSent(element, isEnter);
    if (!fields) return shown;
    const values = fields.map((field) => {
      if (/^(checkbox|radio)$/.test(field.type)) return field.checked ? `✓ ${nameOf(field)}` : '';
      const value = valueOf(field);
      return value ? `${nameOf(field)}: ${field.type === 'password' ? '•••' : value}` : '';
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

  function setValue(field, value) {
    field.value = value;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    field.dispatchEvent(new Event('change', { bubbles: true }));
  }

  /** Prepares a field for typing. One that takes no typed text, such as a list, is set at once. */
  function focusField(reference, text, keepsText) {
    const element = find(reference);
    if (!element) return undefined;
    element.scrollIntoView({ block: 'center', behavior: 'instant' });
    if (element.tagName === 'SELECT') {
      const wanted = clean(text).toLowerCase();
      const options = [...element.options];
      const labelOf = (option) => clean(option.text).toLowerCase();
      const similar = options.filter((option) => labelOf(option).includes(wanted));
      const option =
        options.find((each) => labelOf(each) === wanted || each.value === text) ??
        (similar.length === 1 && similar[0]);
      if (!option) return { problem: `There is no option "${text}" in ${describe(element)}` };
      setValue(element, option.value);
      return { isDone: true, title: title(element) };
    }
    if (element.disabled || element.readOnly)
      return { problem: `${describe(element)} cannot be changed` };
    if (/^(checkbox|radio)$/.test(element.type)) {
      const isWanted = !/^(false|no|off|0|)$/i.test(text.trim());
      if (element.checked !== isWanted) element.click();
      if (element.checked === isWanted) return { isDone: true, title: title(element) };
      return { problem: `${describe(element)} did not change` };
    }
    if (/^(date|datetime-local|month|week|time|color|range)$/.test(element.type)) {
      setValue(element, text);
      // The browser writes a date in its own way, and leaves the field empty if it does not understand one.
      const isTaken = /^(color|range)$/.test(element.type)
        ? element.value === text.toLowerCase()
        : element.value !== '' || text === '';
      if (isTaken) return { isDone: true, title: title(element) };
      return { problem: `${describe(element)} takes no "${text}". Write dates like 2027-03-02` };
    }
    // Text for a field that takes none would end up in the one that the user or the agent has filled in before.
    const isTextField =
      'value' in element && 'select' in element && !isButton(element) && element.type !== 'file';
    if (!isTextField && !element.isContentEditable)
      return { problem: `${describe(element)} takes no text` };
    element.focus();
    if (isTextField) {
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
