/**
 * Guests look at everything and change nothing. Operations with a guard refuse them anyway; this lock takes the controls
 * of all others: fields are disabled, and what is done to a button never reaches it.
 */
import { define, qv } from '../../core/kit/registry.ts';
import { after, type Timer } from '../../core/kit/time.ts';
import { hasContacts } from '../contact.ts';

const FIELDS = 'input, select, textarea';

/** Style classes, and which controls below them edit the work. */
const AREAS: Readonly<Record<string, string>> = {
  'cfg-params-card': `${FIELDS}, button`,
  'cfg-detail-ops': 'button',
  'll-toolbar': 'button',
  'config-sidebar-foot': 'button',
  'spot-top-ops': 'button',
  'spot-ctrl': 'input, select, button',
  'param-group': 'input, select, button',
  'cfg-table': 'input, select, button',
  'ol-table': 'input, select, button',
  'global-params': 'input, select',
};
const QV_GUEST_EDIT_SEL = [
  ...Object.entries(AREAS).map(([area, controls]) => `.${area} :is(${controls})`),
  '.qv-op-btn',
].join(', ');

/** Whatever lies in these is for looking around. */
const QV_GUEST_VIEW_SEL = [
  '#qvGate',
  '#qvUserBar',
  '#qvGuestBar',
  '#qvGuestContactBox',
  '#qvHelpModal',
  '.qv-gate',
  '.qv-userbar',
  '.qv-guest-bar',
  '.qv-guest-contact',
  '.tab-bar',
  '.qv-tabbar',
  '.leaflet-container',
  '.qv-modal-x',
  '.qv-help-sec',
  '.cfg-back-btn',
  '.qv-gb-btn',
  '.qv-gb-contact',
  '.qv-legend',
  '.qv-ov-chip',
  '.qv-mon-legend',
].join(', ');

/** Parts of operations' names: a control that calls one of them is free wherever it lies. */
const BROWSING = [
  'qvCloseModal',
  'switchTab',
  'configBackToMap',
  'openLineDetail',
  'qvOpenHelp',
  'qvGateHelp',
  'qvToggleGuestContact',
  'qvOpenLogin',
  'qvOpenManual',
  'qvMonOv',
  'qvOpenApply',
  'qvLogout',
  'qvGuest',
  'closeModals',
  'qvCloseAll',
  'configShowDetail',
  'openItPhaseDetail',
];

const HINT_PAUSE_MS = 2500;
const SCAN_MS = 80;

const isLocked = (): boolean => {
  const { classList } = document.body;
  return classList.contains('qv-guest') && classList.contains('qv-guest-lock');
};

/** Icons and texts inside a control count as the control. */
function edits(el: Element): boolean {
  if (!el.closest(QV_GUEST_EDIT_SEL) || el.closest(QV_GUEST_VIEW_SEL)) return false;
  const operation = el.closest('[data-click]')?.getAttribute('data-click') ?? '';
  return !BROWSING.some((name) => operation.includes(name));
}

let hintedAt = Number.NEGATIVE_INFINITY;
function qvGuestReadOnlyHint(): void {
  if (performance.now() - hintedAt < HINT_PAUSE_MS) return;
  hintedAt = performance.now();
  const way = hasContacts() ? '（底部「联系管理员」可申请账号）' : '';
  qv.showToast(`游客模式仅可浏览：配置参数与试算功能需登录${way}`, 'error');
}

/** These keys lead away from a control and change nothing. */
const isLeaving = (e: Event): boolean => e instanceof KeyboardEvent && /^(Tab|Escape|F\d+)$/.test(e.key);

function stop(e: Event): void {
  if (!isLocked() || !(e.target instanceof Element) || isLeaving(e) || !edits(e.target)) return;
  e.preventDefault();
  e.stopImmediatePropagation();
  if (e.type === 'click' || e.type === 'change') qvGuestReadOnlyHint();
}

/** Views that move all the time change the page in every frame: the scan doesn't wait for them to rest. */
let pending: Timer | null = null;
function scanSoon(): void {
  if (pending || !isLocked()) return;
  pending = after(SCAN_MS, () => {
    pending = null;
    qv.qvGuestLockScan();
  });
}

let __qvGuestLockInstalled = false;
function watch(): void {
  if (__qvGuestLockInstalled) return;
  __qvGuestLockInstalled = true;
  for (const type of ['mousedown', 'click', 'change', 'input', 'keydown']) addEventListener(type, stop, true);
  new MutationObserver(scanSoon).observe(document.body, {
    childList: true,
    subtree: true,
    // A redraw may enable a field that stays.
    attributeFilter: ['disabled'],
  });
}

const operations = {
  QV_GUEST_EDIT_SEL,
  QV_GUEST_VIEW_SEL,

  qvApplyGuestLock(on: boolean): void {
    document.body.classList.toggle('qv-guest-lock', on);
    if (on) {
      qv.qvGuestLockScan();
      watch();
      return;
    }
    for (const field of document.querySelectorAll<HTMLInputElement>('[data-qv-guest-lock]')) {
      field.removeAttribute('data-qv-guest-lock');
      field.disabled = false;
    }
  },

  /** Disables the fields that are there now. Buttons stay enabled, so that a click can tell why nothing happens. */
  qvGuestLockScan(): void {
    if (!document.body.classList.contains('qv-guest-lock')) return;
    for (const el of document.querySelectorAll<HTMLInputElement>(QV_GUEST_EDIT_SEL)) {
      if (!el.matches(FIELDS) || el.disabled || !edits(el)) continue;
      el.dataset.qvGuestLock = '1';
      el.disabled = true;
    }
  },
};
type GuestLockOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends GuestLockOperations {}
}

export function install(): void {
  define(operations);
}
