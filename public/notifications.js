// Answers presses on the app's notifications, also while no page is open. It keeps them until a page
// that runs the app asks for them: an address would leave a typed reply in the browser's history.
const presses = [];

addEventListener("install", () => skipWaiting());
addEventListener("activate", (event) => event.waitUntil(clients.claim()));

addEventListener("notificationclick", (event) => {
  const { notification, reply } = event;
  const { data, buttons } = notification.data;
  const button = buttons.find(({ id }) => id === event.action);
  // Where notifications have no text fields the button comes alone. The chat has a field.
  const isComplete = button && (!button.input || typeof reply === "string");
  const press = { notificationId: notification.tag, data, button: isComplete ? button.id : null };
  presses.push(typeof reply === "string" ? { ...press, text: reply } : press);
  if (!isComplete) notification.close(); // else the app does, once it has done what was asked
  event.waitUntil(tellPages(!isComplete || button.opensApp));
});

async function tellPages(opensApp) {
  const pages = await clients.matchAll({ type: "window", includeUncontrolled: true });
  for (const page of pages) page.postMessage("pressed");
  if (pages.length === 0) await clients.openWindow("/");
  else if (opensApp) await pages[0].focus();
}

addEventListener("message", ({ ports }) => ports[0].postMessage(presses.splice(0)));
