import "@expo/metro-runtime";
import { registerRootComponent } from "expo";
import "./src/i18n";
import { App } from "./src/App";

registerRootComponent(App);
