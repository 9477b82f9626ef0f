/** Runs in the head, before anything is drawn. */
document.documentElement.dataset.theme = 'light';
