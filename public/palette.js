// Runs before the first frame. A file of its own, as the page allows no scripts within it.
document.documentElement.dataset.palette = localStorage.getItem("palette") ?? "dark";
document.title = JSON.parse(localStorage.getItem("launcherIcon"))?.title ?? document.title;
