/** Runs in the head, before anything is drawn: the page never flashes in the other theme. */
function stored(): string | null {
  try {
    return localStorage.getItem('qv-theme');
  } catch {
    return null;
  }
}
document.documentElement.dataset.theme = stored() === 'dark' ? 'dark' : 'light';
