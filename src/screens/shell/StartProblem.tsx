import { useTranslation } from "react-i18next";
import { type Locale, SUPPORTED_LOCALES } from "@/i18n";
import { Notice } from "./Notice";

interface NoticeText {
  title: string;
  text: string;
}

/** Only a browser shows these, so the app's own tables don't have them. */
const BROWSER_TEXTS: Record<"elsewhere" | "failed", Record<Locale, NoticeText>> = {
  elsewhere: {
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
  failed: {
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
export function StartProblem({ state }: { state: "locked" | keyof typeof BROWSER_TEXTS }) {
  const { t: translate, i18n } = useTranslation();
  if (state === "locked") {
    const texts = [translate("storageLocked.desc"), translate("storageLocked.why")];
    return <Notice title={translate("storageLocked.title")} texts={texts} />;
  }
  const locale = SUPPORTED_LOCALES.find((code) => code === i18n.language) ?? "en";
  const { title, text } = BROWSER_TEXTS[state][locale];
  return <Notice title={title} texts={[text]} />;
}
