import { useTranslation } from "react-i18next";
import { type Locale, SUPPORTED_LOCALES } from "@/i18n";
import { host } from "@/platform/host";
import { Notice } from "./Notice";

interface NoticeText {
  title: string;
  text: string;
}

/** Beside the app's own tables: no screen of a working app shows these. */
const TEXTS: Record<"anotherTab" | "app" | "browser", Record<Locale, NoticeText>> = {
  anotherTab: {
    en: {
      title: "Corvane is open in another tab",
      text: "Close the other tab, then reload this page.",
    },
    it: {
      title: "Corvane è aperto in un'altra scheda",
      text: "Chiudi l'altra scheda, poi ricarica questa pagina.",
    },
    es: {
      title: "Corvane está abierto en otra pestaña",
      text: "Cierra la otra pestaña y vuelve a cargar esta página.",
    },
  },
  app: {
    en: {
      title: "Corvane can't start",
      text: "The part of the app that protects your messages is missing or doesn't answer. Restart your phone. If that doesn't help, install the latest version over this one: uninstalling would delete your messages.",
    },
    it: {
      title: "Corvane non può avviarsi",
      text: "La parte dell'app che protegge i tuoi messaggi manca o non risponde. Riavvia il telefono. Se non basta, installa l'ultima versione sopra questa: disinstallando l'app perderesti i messaggi.",
    },
    es: {
      title: "Corvane no puede iniciarse",
      text: "La parte de la app que protege tus mensajes falta o no responde. Reinicia el teléfono. Si no basta, instala la última versión sobre esta: si desinstalas la app, perderás tus mensajes.",
    },
  },
  browser: {
    en: {
      title: "Corvane can't start here",
      text: "This browser lacks something that the app needs. Update it, or use another one.",
    },
    it: {
      title: "Corvane non può avviarsi qui",
      text: "A questo browser manca qualcosa che serve all'app. Aggiornalo o usane un altro.",
    },
    es: {
      title: "Corvane no puede iniciarse aquí",
      text: "A este navegador le falta algo que la app necesita. Actualízalo o usa otro.",
    },
  },
};

/** Shown in place of the app while it can't start. */
export function StartProblem({ state }: { state: "elsewhere" | "failed" }) {
  const { i18n } = useTranslation();
  const locale = SUPPORTED_LOCALES.find((code) => code === i18n.language) ?? "en";
  const { title, text } = TEXTS[state === "elsewhere" ? "anotherTab" : host][locale];
  return <Notice title={title} texts={[text]} />;
}
