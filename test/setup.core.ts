import { bootPlatform } from "@/platform/boot";

await bootPlatform();
