/** Runs in the page. Resolves when the page has stopped changing. */
export function quiet(): Promise<void> {
  return new Promise((resolve) => {
    let settled = setTimeout(resolve, 100)
    const watcher = new MutationObserver(() => {
      clearTimeout(settled)
      settled = setTimeout(resolve, 100)
    })
    watcher.observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true })
  })
}
