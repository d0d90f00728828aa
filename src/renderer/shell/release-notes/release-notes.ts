// What is new in each version of the app. A new version adds its entry here.

export interface SlideMedia {
  type: "image" | "video"
  src: string
  alt?: string
  poster?: string
  /** When given, the media keeps its own proportions instead of filling a 16:9 box. */
  naturalHeight?: number
}

export interface Slide {
  id: string
  title: string
  /** Markdown. */
  body?: string
  media?: SlideMedia
}

export interface ReleaseNote {
  version: string
  title: string
  body?: string
  slides: Slide[]
}

export const releaseNotes: ReleaseNote[] = [
  {
    version: "0.1.0",
    title: "Что нового в Zodez Idez",
    body: "Небольшие улучшения, с которыми работать с агентом удобнее.",
    slides: [
      {
        id: "subagent-depth",
        title: "Глубина субагентов",
        body: "Выберите, на сколько уровней агент может поручать задачи помощникам: **Настройки → Выполнение**.",
      },
      {
        id: "other-improvements",
        title: "Другие улучшения",
        body: [
          "- Исправлено отображение чата и изменений в файлах.",
          "- Интерфейс отвечает быстрее.",
          "- К сообщению можно приложить PDF.",
        ].join("\n"),
      },
    ],
  },
]
